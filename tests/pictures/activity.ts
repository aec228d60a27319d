import type { Page } from 'playwright-core'
import { dateKey } from '#shared/dates/date-key.ts'
import { daysAgo, openActivityPanel, recordPast } from '../support/activity.ts'
import { button } from '../support/items-page.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const between = (from: [number, number], to: [number, number]) => ({
  startedAt: daysAgo(1, ...from, 2),
  endedAt: daysAgo(1, ...to, 40),
})

const scrollTo = (page: Page, selector: string) =>
  page.locator(selector).evaluate(element => element.scrollIntoView({ block: 'start' }))

export const pictures: Record<string, Picture> = {
  activity: async app => {
    const page = await app.window()
    await page.setViewportSize({ width: 1280, height: 800 })
    const panel = await openActivityPanel(page)
    const sessionId = await page.evaluate(async () => {
      const { session } = await orvanel.sessions.start((await orvanel.workspaces.create('봄호 편집')).id)
      await orvanel.sessions.stop(session.id, '')
      return session.id
    })
    const browser = { appId: 'com.google.Chrome', appName: 'Chrome', source: 'browser' } as const
    const entries = [
      {
        ...between([10, 8], [10, 22]),
        title: '여는 글.txt',
        url: encodeURI('file:///Users/jiwoo/문서/봄호/여는 글.txt'),
        excerpts: [
          { status: 'permission' as const },
          { body: '겨울을 난 화분은 잎이 적다.' },
          {
            body: '겨울을 난 화분은 잎이 적다. 대신 줄기가 굵다.\n버틴 것과 기다린 것은 어떻게 다른가.',
            selection: '버틴 것과 기다린 것',
          },
        ],
      },
      {
        ...between([9, 51], [10, 7]),
        ...browser,
        title: '봄호 차례 v3',
        url: 'https://docs.example.com/spring',
      },
      { ...between([9, 46], [9, 50]), source: 'gap' as const },
      { ...between([9, 12], [9, 45]), title: '종이 견본 비교표', idle: true },
    ]
    recordPast(
      app,
      entries.map(entry => ({ ...entry, sessionId })),
    )
    await panel.getByLabel('시작일').fill(dateKey(new Date(daysAgo(1, 12))))
    await page.keyboard.press('Tab')
    await panel.getByLabel('세션 중 활동 기록').click()
    await panel.getByText('세션 대기 중').waitFor()
    return page
  },
  'activity-history': async app => {
    const page = await app.window()
    await button(page, '발췌 보기').first().click()
    await page.getByText('관찰 당시 선택한 부분').first().waitFor()
    await button(page, '선택한 기간 삭제').click()
    await scrollTo(page, '.activity-history')
    return page
  },
  'activity-settings': async app => {
    const page = await app.window()
    for (const name of [
      '취소',
      '제외 목록',
      '브라우저 연결',
      '본문과 선택한 부분 발췌 허용',
      '연결 코드 만들기',
    ]) {
      await button(page, name).click()
    }
    await page.getByLabel('사이트 · 하위 도메인 포함').fill('https://bank.example')
    await button(page, '제외 목록 저장').click()
    await page.locator('.activity').getByRole('alert').waitFor()
    await scrollTo(page, '.activity > .fold >> nth=0')
    return page
  },
  'activity-narrow': async app => {
    const page = await app.window()
    for (const name of ['제외 목록', '브라우저 연결', '본문과 선택한 부분 발췌 허용', '발췌 숨기기']) {
      await button(page, name).click()
    }
    await button(page, '수집 일시 중지').click()
    await page.setViewportSize({ width: 560, height: 800 })
    await scrollTo(page, '.activity-recording')
    return page
  },
}
