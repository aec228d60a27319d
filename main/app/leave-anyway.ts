import { type BrowserWindow, dialog } from 'electron'
import type { AppWindows } from '#main/windows/app-windows.ts'
import { t } from '#shared/language/translate.ts'
import { translateError } from '#shared/language/translate-error.ts'

/** Tells the user what hasn't ended, and asks whether to leave anyway: to close a window, or to quit. */
export async function leaveAnyway(
  windows: AppWindows,
  reason: string,
  window?: BrowserWindow,
): Promise<boolean> {
  const question = {
    type: 'warning' as const,
    message: t(window ? 'leave.windowIsBusy' : 'leave.appIsBusy'),
    detail: `${translateError(reason)}\n\n${t('leave.mayLose')}`,
    buttons: [t(window ? 'leave.closeAnyway' : 'leave.quitAnyway'), t('leave.stay')],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  }
  // On macOS, a question without a parent window stops this whole process until it is answered. One that has a
  // parent is part of it: it can be answered even if the page hangs, but only while the window is visible.
  const parent = window ?? windows.main ?? windows.floating.windows()[0]
  if (process.platform !== 'darwin' || !parent) {
    return (await dialog.showMessageBox(question)).response === 0
  }
  windows.bringForward(parent)
  // If the window closes meanwhile, the question may never be answered. The user still wants to quit, so ask again.
  const closed = new Promise<null>(done => parent.once('closed', () => done(null)))
  const answer = await Promise.race([dialog.showMessageBox(parent, question), closed])
  if (answer) return answer.response === 0
  return window ? false : leaveAnyway(windows, reason)
}
