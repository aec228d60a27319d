import { expect, test } from 'vitest'
import { startApp } from './support/app.ts'

test('a language chosen before the sign-in is used from the next start', async () => {
  await using app = await startApp()
  const entry = await app.window()
  await entry.getByRole('combobox').selectOption('en-US')
  await entry.getByText('Restart Orvanel').waitFor()
  await entry.getByText('생각을 펼치고,').waitFor()
  await app.restart()
  await (await app.window()).getByText('A place for your ideas,').waitFor()
})

test('without a back end, the sign-in screen explains that', async () => {
  await using app = await startApp()
  const entry = await app.window()
  await entry.getByRole('alert').getByText('이 앱에 로그인 서버가 설정되지 않았습니다.').waitFor()
  await expect.poll(() => entry.getByRole('button', { name: 'Google로 계속' }).isDisabled()).toBe(true)
})
