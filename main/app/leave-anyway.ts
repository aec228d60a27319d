import { type BrowserWindow, dialog } from 'electron'
import { t } from '#shared/language/translate.ts'
import { translateError } from '#shared/language/translate-error.ts'

/** Tells the user what hasn't ended, and asks whether to leave anyway: to close a window, or to quit. */
export async function leaveAnyway(reason: string, window?: BrowserWindow): Promise<boolean> {
  const { response } = await dialog.showMessageBox({
    type: 'warning',
    message: t(window ? 'leave.windowIsBusy' : 'leave.appIsBusy'),
    detail: `${translateError(reason)}\n\n${t('leave.mayLose')}`,
    buttons: [t(window ? 'leave.closeAnyway' : 'leave.quitAnyway'), t('leave.stay')],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  })
  return response === 0
}
