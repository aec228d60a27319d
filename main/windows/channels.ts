import type { BrowserWindow } from 'electron'
import { runs, runsFor } from '#main/ipc/channel.ts'
import { refusal } from '#shared/language/refusal.ts'
import { CAPTURE_EXPANDED, CAPTURE_SIZE } from './options.ts'

export interface CaptureChannelDeps {
  getCapture(): BrowserWindow | null
}

export const captureChannels = ({ getCapture }: CaptureChannelDeps) => ({
  capture: {
    close: runs(() => getCapture()?.hide()),
    expand: runsFor((sender, expanded: boolean) => {
      const capture = getCapture()
      if (capture?.webContents !== sender || typeof expanded !== 'boolean') {
        throw refusal('notAllowed')
      }
      const { width, height } = expanded ? CAPTURE_EXPANDED : CAPTURE_SIZE
      capture.setContentSize(width, height)
    }),
  },
})
