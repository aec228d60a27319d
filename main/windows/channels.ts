import type { BrowserWindow } from 'electron'
import { runs, runsFor } from '#main/ipc/channel.ts'

export interface CaptureChannelDeps {
  getCapture(): BrowserWindow | null
}

export const captureChannels = ({ getCapture }: CaptureChannelDeps) => ({
  capture: {
    close: runs(() => getCapture()?.hide()),
    expand: runsFor((sender, expanded: boolean) => {
      const capture = getCapture()
      if (capture?.webContents !== sender || typeof expanded !== 'boolean') {
        throw new Error('허용되지 않은 요청입니다')
      }
      capture.setContentSize(520, expanded ? 460 : 104)
    }),
  },
})
