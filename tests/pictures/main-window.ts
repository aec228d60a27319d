import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import { fillMagazine } from './magazine.ts'
import type { Picture } from './take.ts'

export const signedIn = true

async function openPage(app: App, name: string): Promise<Page> {
  const window = await app.window()
  await window.setViewportSize({ width: 640, height: 800 })
  const entry = window.getByRole('navigation', { name: '주 메뉴' }).getByRole('button', { name })
  if (!(await entry.isVisible())) await window.getByRole('button', { name: '사이드바 펼치기' }).click()
  await entry.click()
  return window
}

export const pictures: Record<string, Picture> = {
  'compact-list': async app => {
    const window = await app.window()
    await window.getByRole('button', { name: '설정', exact: true }).waitFor()
    await fillMagazine(window)
    return openPage(app, '작업')
  },
  'compact-item': async app => {
    const window = await app.window()
    await window.getByRole('button', { name: '여는 글 초고 쓰기', exact: true }).click()
    return window
  },
  compact: async app => {
    const window = await openPage(app, '베스크')
    await window.getByRole('heading', { name: '봄호 편집' }).waitFor()
    await window.getByRole('button', { name: '사이드바 펼치기' }).click()
    return window
  },
}
