import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import type { Picture } from './take.ts'

export const signedIn = true

type Show = (app: App) => Promise<Page>

const NOTE = [
  '표지는 쪽빛 한 도로 간다. 인쇄소에 **종이 견본**을 다시 요청해야 한다.',
  '- [필자 명단](https://example.com/writers)에 마감 안내 보내기',
  '- 다음 회의는 목요일 오전',
].join('\n')

const press = (window: Page, name: string | RegExp) => window.getByRole('button', { name }).first().click()

/** A vesk with two finished sessions, the second of them with activity. */
async function fill(app: App, window: Page): Promise<void> {
  const vesk = await window.evaluate(async body => {
    const { items, workspaces, veskCards, sessions, activity } = orvanel
    const { id: workspaceId } = await workspaces.create('봄호 편집')
    const { id: sectionId } = await items.createSection(workspaceId, '원고 받기')
    await items.create({ title: '이도현 · 겨울을 난 화분들', workspaceId, sectionId })
    await items.create({ title: '표지 문구 세 가지로 좁히기 내일', workspaceId })
    await items.create({ title: '여는 글 초고 쓰기', body: '‘다시 피는 것들’로 시작해 볼 것', workspaceId })
    await veskCards.createNote(workspaceId, { title: '3월 편집 회의', body })
    await sessions.stop(
      (await sessions.start(workspaceId)).session.id,
      '인쇄소 두 곳 견적 비교, 별색 한 도로 결정.',
    )
    await activity.configure({ ...(await activity.state()).settings, enabled: true })
    return workspaceId
  }, NOTE)
  await app.run(({ desktop }) => {
    const url = 'file:///Users/jiwoo/Documents/spring/contents-v3.hwp'
    desktop.front = { appId: 'kr.hangul', appName: '한글', title: '봄호 차례 v3', url, browser: false }
  })
  await window.evaluate(async vesk => {
    const { session } = await orvanel.sessions.start(vesk)
    while ((await orvanel.activity.list({ from: 0, to: Date.now() + 1 })).length === 0) {
      await new Promise(later => setTimeout(later, 200))
    }
    await orvanel.sessions.stop(
      session.id,
      '표지 문구를 일곱 개에서 세 개로 줄임. 이도현 필자와 통화, 금요일까지 미룸.',
    )
  }, vesk)
}

async function openVesk(app: App, width = 1280): Promise<Page> {
  const before = await app.window()
  if ((await before.evaluate(() => orvanel.items.list())).length === 0) await fill(app, before)
  // Each picture begins with nothing open.
  await app.kill()
  await app.start()
  const window = await app.window()
  await resize(app, 1280)
  await press(window, '봄호 편집')
  await window.getByText('여는 글 초고 쓰기').first().waitFor()
  await resize(app, width)
  return window
}

const resize = (app: App, width: number) =>
  app.run(({ BrowserWindow }, width) => {
    const main = BrowserWindow.getAllWindows().find(window => !window.webContents.getURL().includes('#'))
    main?.setBounds({ width, height: 800 })
  }, width)

/** Opens a screen and presses its buttons in turn. */
const after =
  (open: Show, ...buttons: (string | RegExp)[]): Show =>
  async app => {
    const window = await open(app)
    for (const name of buttons) await press(window, name)
    await window.mouse.move(0, 0)
    return window
  }

const resume = after(openVesk, '최근 기록과 자료')
const narrowResume = after(app => openVesk(app, 560), '최근 기록과 자료')
const noteTasks = after(openVesk, /^노트$/, /3월 편집 회의/, '할 일 꺼내기')
const generator = after(openVesk, '베스크 설정', '배경 바꾸기', 'AI로 만들기')

async function capture(app: App): Promise<Page> {
  await openVesk(app)
  const window = await app.window('capture')
  await app.run(({ desktop }) => void desktop.press('CommandOrControl+Shift+Space'))
  await window.getByRole('textbox').fill('')
  await window.getByRole('textbox').fill('최은재 필자 원고 받기 금요일')
  await press(window, '베스크 추천')
  return window
}

const showing =
  (text: string, picture: Show): Show =>
  async app => {
    const window = await picture(app)
    await window.getByText(text).first().waitFor()
    return window
  }

export const pictures: Record<string, Picture> = {
  resume: after(resume, '지난 기록과 자료'),
  'resume-narrow': after(narrowResume, '지난 기록과 자료'),
  'resume-consent': after(resume, '이어서 할 작업 추천', '전송할 근거'),
  'resume-guidance': after(
    resume,
    '이어서 할 작업 추천',
    '동의하고',
    '기록 요약 보기',
    '동의하고',
    /^지난 기록 ·/,
    /^현재 작업·노트 \d/,
  ),
  'note-tasks-consent': after(noteTasks, 'AI로 후보 찾기', /이 노트/),
  'note-tasks': showing('구절을 제안했습니다', after(noteTasks, 'AI로 후보 찾기', '동의하고')),
  'background-ai-pending': showing('그리고 있어요', after(generator, '배경 만들기')),
  'background-ai': showing('생성 완료', generator),
  'capture-consent': after(capture, '보낼 내용 확인'),
  'capture-suggestion': showing('저장할 위치', after(capture, '동의하고')),
}
