import { expect, test, vi } from 'vitest'
import { bundle } from './support/editor-page.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForFile } from './support/test-folder.ts'
import { LONG_STORY, patiently, soon } from './support/time.ts'

declare function showRecord(id: string): void

vi.setConfig({ testTimeout: LONG_STORY })

const userData = folderForFile()

test('a record is rewritten only from its latest log, and comes back from the trash', async () => {
  await using app = await startSignedIn({ userData })
  const page = await patiently(app)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('설정').waitFor()
  const elsewhere = await app.window('capture')
  const id = await elsewhere.evaluate(async () => {
    const { session } = await orvanel.sessions.start((await orvanel.workspaces.create('논문')).id)
    return (await orvanel.sessions.stop(session.id, '서론')).id
  })
  await page.evaluate(await bundle('renderer/session/record-page.tsx'))
  await page.evaluate(id => showRecord(id), id)
  const record = page.getByRole('region', { name: '기록' })
  const field = record.getByRole('textbox')
  const stored = () => page.evaluate(id => orvanel.sessions.get(id), id)

  await button('기록 수정').click()
  await field.fill('본론')
  await elsewhere.evaluate(id => orvanel.sessions.editLog(id, '결론', '서론'), id)
  await record.getByText('결론').waitFor()
  await field.press('Enter')
  await record.getByRole('alert').getByText('다른 곳에서 기록이 바뀌었습니다').waitFor()
  expect(await field.inputValue()).toBe('본론')
  await field.press('Escape')
  await button('기록 수정').click()
  await field.fill(' ')
  await field.press('Enter')
  await record.getByText('남긴 글이 없습니다.').waitFor()

  // The notice's seconds pass only when the story says so.
  await page.clock.install()
  await page.clock.pauseAt(Date.now() + soon.timeout)
  await record.getByRole('button', { name: '삭제' }).click()
  await button('되돌리기').waitFor()
  await page.clock.runFor(7900)
  await elsewhere.evaluate(id => orvanel.sessions.restore(id), id)
  await button('되돌리기').click()
  await page.getByRole('alert').getByText('휴지통에 있는 기록이 아닙니다').waitFor()
  await page.clock.runFor(9000)
  await elsewhere.evaluate(id => orvanel.sessions.trash(id), id)
  await record.waitFor({ state: 'detached' })
  await button('되돌리기').click()
  await button('되돌리기').waitFor({ state: 'detached' })
  expect(await stored()).toMatchObject({ status: 'completed', log: '' })

  await elsewhere.evaluate(id => orvanel.sessions.editLog(id, '다시', ''), id)
  await record.getByRole('button', { name: '삭제' }).click()
  await button('되돌리기').waitFor()
  const offered = async () => {
    await page.clock.runFor(8000)
    return button('되돌리기').count()
  }
  await expect.poll(offered, soon).toBe(0)
  expect(await stored()).toMatchObject({ status: 'discarded' })
})
