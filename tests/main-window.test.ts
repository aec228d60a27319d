import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { type App, startApp } from './support/app.ts'
import { button } from './support/items-page.ts'
import { compose, focused } from './support/keyboard.ts'
import { rememberAccount } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'

let userData = ''
beforeEach(() => {
  userData = folderForTest()
  rememberAccount(userData)
})

test('a vesk gets a Hangul name, and the keyboard leads to the tasks and back', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '+ 새 베스크' }).press('Enter')
  const name = page.getByPlaceholder('이름')
  await page.keyboard.insertText('봄호 편')
  await compose(page, '집')
  await page.keyboard.press('Enter')
  expect(await name.inputValue()).toBe('봄호 편집')
  await page.keyboard.insertText('집')
  await page.keyboard.press('Enter')
  const heading = page.getByRole('heading', { name: '봄호 편집' })
  await heading.waitFor()

  await page.getByRole('button', { name: '작업', exact: true }).press('Enter')
  await page.getByRole('heading', { level: 1 }).and(page.getByText('작업')).waitFor()
  expect(await focused(page)).toBe('작업')
  await page.keyboard.press('Meta+[')
  await heading.waitFor()
  await expect.poll(() => focused(page)).toBe('봄호 편집')
  await page.keyboard.press('Meta+]')
  await heading.waitFor({ state: 'detached' })

  const trash = page.getByRole('button', { name: '휴지통' })
  await trash.focus()
  await page.keyboard.press('Meta+\\')
  expect(await focused(page)).toBe('사이드바 펼치기')
  expect(await trash.isVisible()).toBe(false)
  await page.keyboard.press('Enter')
  expect(await trash.isVisible()).toBe(true)
})

test('a failed first read shows an error, and can be repeated', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const settings = page.getByRole('button', { name: '설정', exact: true })
  await settings.waitFor()
  const repair = await disturb(app, 'groups:list', 'disk I/O error')
  await reload(app, page)
  await page.getByRole('alert').getByText('자료를 읽지 못했습니다: disk I/O error').waitFor()
  await repair()
  await page.getByRole('button', { name: '다시 불러오기' }).press('Enter')
  await settings.waitFor()
})

test('the planned vesk isn’t opened over a task that is being dragged or a list that was scrolled', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '+ 새 베스크' }).waitFor()
  const planned = await page.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('봄호')
    await orvanel.items.create({ title: '초고', workspaceId: id })
    return (await orvanel.workspaces.create('여름호')).id
  })
  await app.run(({ ipcMain }, workspaceId) => {
    const [start, end] = [-1, 1].map(hours => new Date(Date.now() + hours * 3_600_000).toISOString())
    const block = { eventId: 'now', workspaceId, itemId: null, title: '여름호', start, end }
    for (const channel of ['plan:today', 'calendar:status']) ipcMain.removeHandler(channel)
    ipcMain.handle('calendar:status', () => ({ state: 'connected' }))
    ipcMain.handle('plan:today', () => new Promise(done => ipcMain.once('plan', () => done([block]))))
  }, planned)

  for (const act of [() => page.mouse.down(), () => page.mouse.wheel(0, 10)]) {
    await reload(app, page)
    await page.locator('main').getByText('초고').hover()
    await act()
    // The mouse wheel's event arrives later.
    await page.evaluate(() => new Promise(requestAnimationFrame))
    await app.run(({ ipcMain }) => ipcMain.emit('plan'))
    await page.locator('.side .now').waitFor()
    await page.mouse.up()
    expect(await page.locator('h1').first().innerText()).toBe('봄호')
  }
})

test('the sidebar keeps its width, and in a narrow window returns the focus when it closes', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const seam = page.getByRole('separator', { name: '사이드바 너비' })
  const width = async () => (await seam.boundingBox())?.x
  await seam.hover()
  await page.mouse.down()
  await page.mouse.move(700, 300, { steps: 3 })
  await page.mouse.up()
  await seam.press('ArrowLeft')
  await reload(app, page)
  await expect.poll(width).toBe(344)
  await seam.dblclick()
  await expect.poll(width).toBe(216)

  await page.setViewportSize({ width: 700, height: 500 })
  await page.getByRole('button', { name: '사이드바 펼치기' }).press('Enter')
  await page.getByRole('button', { name: '휴지통' }).press('Enter')
  await page.getByRole('heading', { name: '휴지통' }).waitFor()
  await expect.poll(() => focused(page)).toBe('사이드바 펼치기')
})

test('Escape gives up resizing the sidebar, not the name that is being typed', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const seam = page.getByRole('separator', { name: '사이드바 너비' })
  const width = async () => (await seam.boundingBox())?.x
  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  const name = page.getByRole('textbox', { name: '새 베스크' })
  await name.fill('겨울')
  const before = await width()
  await seam.hover()
  await page.mouse.down()
  await page.mouse.move(300, 300, { steps: 3 })
  expect(await width()).not.toBe(before)
  await page.keyboard.press('Escape')
  await page.mouse.move(340, 300)
  await page.mouse.up()
  expect(await width()).toBe(before)
  await page.keyboard.type('호')
  expect(await name.inputValue()).toBe('겨울호')
  await page.keyboard.press('Escape')
  await name.waitFor({ state: 'detached' })
})

test('rows that are scrolled out of view leave the title bar free', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    for (let n = 1; n < 30; n++) {
      await orvanel.items.create({ title: `${n}쪽 교정` })
      await orvanel.workspaces.create(`${n}월호`)
    }
  })
  await page.setViewportSize({ width: 900, height: 480 })
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.getByRole('button', { name: '29쪽 교정', exact: true }).waitFor()
  for (const x of [100, 400]) {
    await page.mouse.move(x, 300)
    await page.mouse.wheel(0, 150)
  }
  const scrolled = (list: string) => page.locator(list).evaluate(({ scrollTop }) => scrollTop)
  await expect.poll(async () => [await scrolled('.side'), await scrolled('.items-body')]).toEqual([150, 150])

  // Left of the window's buttons, and between the page's heading and its buttons.
  const atTop = await page.evaluate(() => {
    const covers = (element: Element) => {
      const { left, right, top, bottom } = element.getBoundingClientRect()
      return left < 500 && right > 500 && top < 26 && bottom > 26
    }
    const region = (element: Element) => getComputedStyle(element).getPropertyValue('-webkit-app-region')
    return {
      shown: document.elementsFromPoint(30, 26).filter(element => element.matches('.side button')).length,
      undraggable: [...document.querySelectorAll('.win *')].filter(
        element => region(element) === 'no-drag' && covers(element),
      ).length,
    }
  })
  expect(atTop).toEqual({ shown: 0, undraggable: 0 })
})

test('while tags are being read again, a list keeps its scroll position and text field, and a write waits for them', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const id = await page.evaluate(async () => {
    for (let n = 10; n < 50; n++) await orvanel.items.create({ title: `${n}쪽 교정` })
    return (await orvanel.items.create({ title: '표지 고르기' })).id
  })
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.getByRole('button', { name: '표지 고르기', exact: true }).click()
  const tagField = page.getByRole('group', { name: '태그' }).getByRole('combobox')
  await tagField.fill('전화')
  const top = () => page.locator('.items-body').evaluate(({ scrollTop }) => scrollTop)
  const before = await top()
  expect(before).toBeGreaterThan(0)

  const release = await disturb(app, 'tags:list')
  await (await app.window('capture')).evaluate(async id => {
    await orvanel.items.setTags(id, { keep: [], names: ['표지'], seen: [] })
    await orvanel.items.setDeadline(id, '2031-03-12', null)
  }, id)
  // The item already has its new tag, which the window hasn't read yet.
  await expect.poll(() => page.getByLabel('마감 날짜').inputValue()).toContain('2031')
  expect(await top()).toBe(before)
  await page.keyboard.insertText(' 걸기')
  await page.keyboard.press('Enter')
  await release()
  await expect
    .poll(() => page.locator('.tag-editor .tag').allTextContents())
    .toEqual([expect.stringContaining('표지'), expect.stringContaining('전화 걸기')])
  expect(await top()).toBe(before)
})

test('a view that is chosen while a tag is being renamed is shown once that is stored', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    const { id } = await orvanel.items.create({ title: '시안 고르기' })
    await orvanel.items.setTags(id, { keep: [], names: ['시안'], seen: [] })
  })
  await button(page, '작업').click()
  await button(page, '시안 · 태그').click()
  await page.getByRole('menuitem', { name: '이름 바꾸기' }).click()
  await page.getByRole('textbox', { name: '태그 이름' }).fill('표지 시안')
  const release = await disturb(app, 'tags:rename')
  await page.keyboard.press('Enter')
  await button(page, '보기').click()
  const grouping = page.getByRole('combobox', { name: '묶기' })
  await grouping.selectOption('기간별')
  await release()
  await expect.poll(() => grouping.locator('option:checked').textContent()).toBe('기간별')
})

test('the keyboard moves through a menu and its submenu, and the focus then returns', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    await orvanel.workspaces.create('논문')
    const view = { version: 1, layout: 'list', where: 'all', group: 'none', range: 'all' } as const
    await orvanel.taskViews.save(null, '모두', { ...view, sort: 'title', status: 'all' }, null)
  })
  await page.getByRole('button', { name: '논문', exact: true }).click()
  await page.getByRole('button', { name: '+ 할 일 추가' }).waitFor()
  await page.getByRole('button', { name: '추가', exact: true }).click()
  await page.getByRole('menuitem', { name: '보기 붙이기', disabled: false }).waitFor()
  await expect.poll(() => focused(page)).toBe('할 일 섹션')
  for (const [key, reached] of [
    ['ArrowUp', '보기 붙이기'],
    ['ArrowRight', '모두'],
    ['ArrowDown', '모두'],
    ['ArrowLeft', '보기 붙이기'],
    ['Enter', '모두'],
    ['ArrowLeft', '보기 붙이기'],
    ['ArrowDown', '할 일 섹션'],
    ['Escape', '추가'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(() => focused(page), { message: key }).toBe(reached)
  }
})

test('deleting a task can be undone', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(() => orvanel.items.create({ title: '화분 물 주기', kind: 'task' }))
  await page.getByRole('button', { name: '작업', exact: true }).click()
  const task = page.getByRole('button', { name: '화분 물 주기', exact: true })
  await task.hover()
  await page.getByRole('button', { name: /삭제/ }).first().click()
  await task.waitFor({ state: 'detached' })
  await page.getByRole('status').getByRole('button', { name: '되돌리기' }).click()
  await task.waitFor()
  const undo = page.getByRole('button', { name: '되돌리기' })
  expect(await undo.count()).toBe(0)

  // Nothing is left to undo once the trash has restored it.
  await task.hover()
  await page.getByRole('button', { name: /삭제/ }).first().click()
  await undo.waitFor()
  await page.getByRole('button', { name: '휴지통', exact: true }).click()
  await page.getByRole('button', { name: '복구' }).click()
  await page.getByText('지운 것은 여기 30일 동안 남아요.').waitFor()
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await task.waitFor()
  expect(await undo.count()).toBe(0)
})

test('text typed before a crash is kept as a draft', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '새 그룹' }).click()
  await page.keyboard.insertText('책방 준비')
  const drafts = (window: Page) =>
    window.evaluate(async () => (await orvanel.drafts.list()).map(d => d.content))
  await expect.poll(() => drafts(page)).toHaveLength(1)
  await app.kill()
  await app.start()
  const reopened = await app.window()
  await reopened.getByRole('button', { name: '새 그룹' }).waitFor()
  expect(await drafts(reopened)).toEqual([JSON.stringify({ name: '책방 준비', addingGroup: true })])
})

test('a vesk is dragged into a group and out of it again', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  for (const [add, name] of [
    ['+ 새 베스크', '봄호 편집'],
    ['새 그룹', '잡지 일'],
  ] as const) {
    await page.getByRole('button', { name: add }).click()
    await page.keyboard.insertText(name)
    await page.keyboard.press('Enter')
    await page.getByRole('heading', { name }).waitFor()
  }
  await page.getByRole('button', { name: '목록', exact: true }).click()
  const vesk = page.getByRole('button', { name: '봄호 편집', exact: true }).first()
  const grouped = () => page.evaluate(async () => (await orvanel.workspaces.list())[0]?.groupId !== undefined)

  await vesk.dragTo(page.getByRole('button', { name: '잡지 일' }))
  await expect.poll(grouped).toBe(true)
  await vesk.and(page.locator('.under')).waitFor()
  await vesk.hover()
  await page.mouse.down()
  await page.getByRole('button', { name: '새 그룹' }).hover()
  await page.getByText('그룹 없음').hover()
  await page.mouse.up()
  await expect.poll(grouped).toBe(false)
})

test('a group’s name keeps what is typed while it is being saved, and a second click on Rename changes nothing', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '새 그룹' }).click()
  await page.keyboard.insertText('잡지 일')
  await page.keyboard.press('Enter')
  const rename = page.getByRole('button', { name: '이름 변경' })
  const field = page.getByRole('textbox', { name: '그룹 이름' })
  const names = () => page.evaluate(async () => (await orvanel.groups.list()).map(({ name }) => name))

  await rename.click()
  await field.fill('잡지')
  let release = await disturb(app, 'groups:rename')
  await page.keyboard.press('Enter')
  await field.pressSequentially('와 책')
  await release()
  await expect.poll(names).toEqual(['잡지'])
  await page.getByRole('button', { name: '휴지통' }).click()
  await page.getByRole('heading', { name: '휴지통' }).waitFor()
  expect(await names()).toEqual(['잡지와 책'])

  await page.getByRole('button', { name: '베스크', exact: true }).click()
  await rename.click()
  await field.fill('책방 일')
  release = await disturb(app, 'groups:list')
  await rename.click()
  await release()
  await page.getByRole('heading', { name: '책방 일' }).waitFor()
  expect(await field.count()).toBe(0)
})

test('leaving a vesk waits until a change of its settings is saved', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(() => orvanel.workspaces.create('봄호'))
  await page.getByRole('button', { name: '봄호' }).click()
  await page.getByRole('button', { name: '베스크 설정' }).click()
  const release = await disturb(app, 'taskStates:setHiddenFields')
  await page.getByRole('checkbox', { name: '마감' }).click()
  // The next box can be reached and ticked meanwhile.
  for (const key of ['Tab', 'Space']) await page.keyboard.press(key)
  await page.getByRole('checkbox', { name: '반복', checked: false }).waitFor()
  await page.getByRole('button', { name: '휴지통' }).click()
  await page.locator('main[inert]').waitFor()
  await release()
  await page.getByRole('heading', { name: '휴지통' }).waitFor()
  expect((await page.evaluate(() => orvanel.workspaces.list()))[0]).toMatchObject({
    hiddenFields: '["deadline","recur"]',
  })
})

test('every page fits the smallest window and a large screen, and its controls have names', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    for (const name of ['봄호 편집', '아주 긴 이름을 가진 베스크의 방에서 하는 여러 가지 일']) {
      await orvanel.workspaces.create(name)
    }
  })
  await page.getByRole('button', { name: '설정', exact: true }).waitFor()
  for (const size of [
    { width: 560, height: 360 },
    { width: 2560, height: 1440 },
  ]) {
    await page.setViewportSize(size)
    // In a narrow window, the sidebar closes after each choice.
    const openSidebar = async () => {
      if (size.width < 700) await page.getByRole('button', { name: '사이드바 펼치기' }).click()
    }
    for (const name of ['베스크', '캘린더', '작업', '노트', '휴지통']) {
      await openSidebar()
      await page.getByRole('navigation', { name: '주 메뉴' }).getByRole('button', { name }).click()
      await page.locator('main:not([inert]) .column').waitFor()
      expect(await page.evaluate(outside), `${name} at ${size.width}`).toEqual([])
      expect(await page.evaluate(nameless), name).toEqual([])
    }
    await openSidebar()
    await page.getByRole('button', { name: '설정', exact: true }).click()
    const settings = page.getByRole('dialog', { name: '설정' })
    for (const section of await settings.getByRole('navigation').getByRole('button').all()) {
      await section.click()
      await section.and(page.locator('[aria-pressed=true]')).waitFor()
      expect(await settings.locator('.pane').evaluate(pane => pane.scrollWidth - pane.clientWidth)).toBe(0)
      expect([...(await page.evaluate(outside)), ...(await page.evaluate(nameless))]).toEqual([])
    }
    await page.keyboard.press('Escape')
  }
})

test('the first page leads to naming a new vesk, even if the sidebar is closed', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  for (const width of [1180, 560]) {
    await page.setViewportSize({ width, height: 600 })
    await page.getByRole('button', { name: '왼쪽에서 새 베스크를 만드세요.' }).click()
    await page.getByRole('textbox', { name: '새 베스크' }).and(page.locator(':focus')).press('Escape')
    await page.keyboard.press('Escape')
  }
})

test('in a low window, a menu without enough space above or below its button stays visible', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    const { id } = await orvanel.workspaces.create('봄호 편집')
    for (const name of ['원고', '교정', '표지', '인쇄', '발송', '정산'])
      await orvanel.items.createSection(id, name)
  })
  await page.getByRole('button', { name: '봄호 편집', exact: true }).click()
  await page.setViewportSize({ width: 560, height: 360 })
  const opener = page.getByRole('button', { name: '표지 배치 메뉴' })
  await opener.evaluate(button =>
    button.closest('.vesk-body')!.scrollBy(0, button.getBoundingClientRect().top - 168),
  )
  // As high as a menu with many entries.
  await page.addStyleTag({ content: '[role=menu] button { min-height: 90px }' })
  await opener.press('Enter')
  const { y, height } = (await page.getByRole('menu').boundingBox())!
  expect([y >= 0, y + height <= 360]).toEqual([true, true])
})

test('a list keeps its scroll position while an item replaces it in a narrow window', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.evaluate(async () => {
    for (let n = 10; n < 40; n++) await orvanel.items.create({ title: `${n}쪽 교정` })
  })
  await page.getByRole('button', { name: '작업', exact: true }).click()
  await page.setViewportSize({ width: 600, height: 400 })
  const list = page.locator('.items-body')
  const top = () => list.evaluate(({ scrollTop }) => scrollTop)
  await page.getByRole('button', { name: '10쪽 교정' }).waitFor()
  await list.evaluate(element => element.scrollTo(0, 300))
  await page.getByRole('button', { name: '25쪽 교정' }).click()
  const close = page.locator('.detail').getByRole('button', { name: '닫기' })
  await close.click()
  await close.waitFor({ state: 'detached' })
  expect(await top()).toBe(300)
})

/** Delays a channel's answers, or makes them fail, until the returned function is called. */
async function disturb(app: App, channel: string, failure = ''): Promise<() => Promise<unknown>> {
  await app.run(
    ({ ipcMain }, { channel, failure }) => {
      const answer = ipcMain.answer
      const over = new Promise(end => ipcMain.once('undisturbed', end))
      over.then(() => Object.assign(ipcMain, { answer }))
      ipcMain.answer = async (...request) => {
        if (request[0] === channel) await (failure ? Promise.reject(new Error(failure)) : over)
        return answer.apply(ipcMain, request)
      }
    },
    { channel, failure },
  )
  return () => app.run(({ ipcMain }) => ipcMain.emit('undisturbed'))
}

async function reload(app: App, page: Page): Promise<void> {
  await Promise.all([
    page.waitForEvent('load'),
    app.run(({ BrowserWindow }) =>
      BrowserWindow.getAllWindows()
        .find(({ webContents }) => !webContents.getURL().includes('#'))!
        .reload(),
    ),
  ])
}

/** The controls outside the window, or cut off by an element that doesn't scroll. */
function outside(): string[] {
  const reachable = (element: Element) => {
    const box = element.getBoundingClientRect()
    for (let parent = element.parentElement; parent; parent = parent.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(parent)
      const edge = parent.getBoundingClientRect()
      if (overflowY === 'auto' || overflowY === 'scroll') return true
      if (overflowX === 'hidden' && (box.right > edge.right + 1 || box.left < edge.left - 1)) return false
      if (overflowY === 'hidden' && (box.bottom > edge.bottom + 1 || box.top < edge.top - 1)) return false
    }
    return box.right <= innerWidth + 1 && box.bottom <= innerHeight + 1
  }
  return [...document.querySelectorAll('button, input, select, h1')]
    .filter(element => element.checkVisibility({ visibilityProperty: true }) && !reachable(element))
    .map(element => element.getAttribute('aria-label') ?? element.textContent ?? '')
}

function nameless(): string[] {
  return [...document.querySelectorAll<HTMLInputElement>('button, input, select, textarea, [role]:not(main)')]
    .filter(
      ({ role, hidden, ariaHidden }) =>
        !hidden && !ariaHidden && !['presentation', 'status', 'alert', 'menu'].includes(role ?? ''),
    )
    .filter(control => {
      const names = [control.ariaLabel, control.textContent, control.labels?.[0]?.textContent]
      return !control.hasAttribute('aria-labelledby') && !names.some(name => name?.trim())
    })
    .map(control => control.outerHTML)
}

test('the field for a new vesk stays open if it is pressed for the next name', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  const field = (await page.getByRole('textbox', { name: '새 베스크' }).boundingBox())!
  await page.keyboard.type('가을호\n')
  // At once: on a busy machine, it would soon have closed.
  await page.mouse.click(field.x + 20, field.y + 10)
  await page.getByRole('heading', { name: '가을호' }).waitFor()
  // Without the press, it would have closed by now.
  await new Promise(done => setTimeout(done, 1500))
  await page.keyboard.type('겨울호\n')
  await page.getByRole('heading', { name: '겨울호' }).waitFor()
})

test('a right click shows a menu that fits the text, in the app’s language', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  const offered = () =>
    app.run(({ desktop }) =>
      desktop.menu?.items.map(({ label, enabled }) => (enabled ? label : `(${label})`)),
    )
  const choose = (entry: string) => app.run(({ desktop }, entry) => desktop.choose(entry), entry)

  await page.getByRole('button', { name: '+ 새 베스크' }).click()
  const name = page.getByPlaceholder('이름')
  await name.fill('봄호')
  await name.selectText()
  await name.click({ button: 'right' })
  await expect.poll(offered).toEqual(['잘라내기', '복사', '붙여넣기'])
  await choose('잘라내기')
  await expect.poll(() => name.inputValue()).toBe('')
  await name.click({ button: 'right' })
  await expect.poll(offered).toEqual(['(잘라내기)', '(복사)', '붙여넣기'])
  await choose('붙여넣기')
  await expect.poll(() => name.inputValue()).toBe('봄호')

  const checked = await app.run(({ BrowserWindow }) =>
    BrowserWindow.getAllWindows()[0]?.webContents.session.getSpellCheckerLanguages(),
  )
  expect(checked).toEqual(['ko', 'en-US'])
  await app.run(({ BrowserWindow }) => {
    const spelling = { misspelledWord: 'helo', dictionarySuggestions: ['hello'] }
    const elsewhere = {
      isEditable: false,
      editFlags: {},
      selectionText: '',
      linkURL: 'https://example.com/a',
    }
    BrowserWindow.getAllWindows()[0]?.webContents.emit('context-menu', {}, { ...elsewhere, ...spelling })
  })
  await expect.poll(offered).toEqual(['hello', '', '링크 주소 복사'])
  await choose('링크 주소 복사')
  expect(await app.run(({ desktop }) => desktop.copied)).toBe('https://example.com/a')
})

test('starting the app again shows its window, even if that was closed', async () => {
  await using app = await startApp({ userData })
  const page = await app.window()
  await page.getByRole('button', { name: '휴지통' }).waitFor()
  const closed = page.waitForEvent('close')
  await app.run(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]?.close())
  await closed
  await app.run(({ app }) => void app.emit('second-instance', {}, []))
  await (await app.window()).getByRole('button', { name: '휴지통' }).waitFor()
})
