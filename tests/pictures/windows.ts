import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const CAPTURE = 'CommandOrControl+Shift+Space'

async function openSettings(app: App, section: string): Promise<Page> {
  const window = await app.window()
  const dialog = window.getByRole('dialog', { name: '설정' })
  if (!(await dialog.isVisible())) await window.getByRole('button', { name: '설정', exact: true }).click()
  await dialog.getByRole('button', { name: section, exact: true }).click()
  return window
}

async function openRhythm(app: App): Promise<Page> {
  const window = await openSettings(app, '리듬')
  await window.evaluate(() => {
    const beat = (name: string, minutes: number, rest = false) => ({ name, minutes, rest })
    const beats = [
      beat('초고', 45),
      beat('창밖 보기', 10, true),
      beat('다시 읽기', 35),
      beat('산책', 20, true),
    ]
    return orvanel.rhythm.save(null, { name: '원고 쓰는 날', beats, repeat: true, advance: 'manual' }, null)
  })
  await openSettings(app, '연결')
  await openSettings(app, '리듬')
  await window.getByRole('button', { name: /^원고 쓰는 날/ }).click()
  return window
}

/** Starts a session on a vesk, and opens its floating timer. */
async function floatTimer(app: App): Promise<Page> {
  const main = await app.window()
  await main.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('봄호 편집')
    await orvanel.items.create({ title: '여는 글 초고 쓰기', workspaceId: id })
    const { session } = await orvanel.sessions.start(id)
    await orvanel.floating.open({ kind: 'timer', sessionId: session.id })
  })
  const window = await app.window('floating')
  await window.getByRole('timer').waitFor()
  return window
}

export const pictures: Record<string, Picture> = {
  settings: openRhythm,
  'settings-connections': app => openSettings(app, '연결'),
  'settings-appearance': app => openSettings(app, '화면'),
  'settings-shortcuts': app => openSettings(app, '단축키'),
  'settings-updates': app => openSettings(app, '업데이트'),
  'small-capture-empty': async app => {
    const window = await app.window('capture')
    await app.run(({ desktop }, keys) => void desktop.press(keys), CAPTURE)
    await window.getByRole('button', { name: '노트' }).click()
    return window
  },
  'small-capture': async app => {
    const window = await app.window('capture')
    await window.getByRole('button', { name: '작업' }).click()
    await window.getByLabel('빠른 추가').fill('이도현 필자에게 사진 해상도 묻기 내일 3시')
    return window
  },
  'small-timer': floatTimer,
  'small-timer-collapsed': async app => {
    const window = await app.window('floating')
    await window.getByRole('button', { name: '플로팅 접기' }).click()
    await window.getByRole('button', { name: '플로팅 펼치기' }).waitFor()
    return window
  },
}
