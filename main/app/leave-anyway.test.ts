import { expect, test } from 'vitest'
import { desktop } from '#local/desktop/outside.ts'
import { TestWindow } from '#main/ipc/testing.ts'
import type { AppWindows } from '#main/windows/app-windows.ts'
import { leaveAnyway } from './leave-anyway.ts'

test('the app asks again whether to quit when the window that showed the question has closed', async () => {
  const main = new TestWindow()
  const windows = { main: main.asWindow, floating: { windows: () => [] }, bringForward() {} }
  desktop.answers.push(new Promise(() => {}), { response: 0 })
  const answer = leaveAnyway(windows as unknown as AppWindows, '창 준비 시간이 지났습니다')
  Object.assign(windows, { main: null })
  main.emit('closed')
  expect(await answer).toBe(true)
})
