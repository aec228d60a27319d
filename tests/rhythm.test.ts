import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { SLIP_MS } from '#renderer/ui/ConfirmButton.tsx'
import type { App } from './support/app.ts'
import { startSignedIn } from './support/signed-in.ts'
import { folderForTest } from './support/test-folder.ts'
import { bells, menuBar, setClock } from './support/time.ts'

const MINUTE = 60_000
let userData = ''
beforeEach(() => {
  userData = folderForTest()
})

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const onWindows = () => startSignedIn({ userData, os: 'windows', args: ['--lang=en-US'] })

/** Starts a group session on a vesk and a task with long names. */
async function work(app: App): Promise<Page> {
  const page = await app.window()
  await button(page, 'Settings').waitFor()
  await (await app.window('capture')).evaluate(async () => {
    const group = await orvanel.groups.create('Magazine')
    const { id } = await orvanel.workspaces.create('The spring issue, with all of its interviews')
    await orvanel.groups.assign(id, group.id)
    await orvanel.items.create({
      kind: 'task',
      title: 'Narrow the cover lines down to three',
      workspaceId: id,
    })
  })
  await button(page, 'Magazine').click()
  await page.getByRole('group', { name: 'Magazine group' }).getByRole('button', { name: 'Start' }).click()
  await page.getByLabel('Vesk to track').selectOption({ index: 1 })
  await page.getByLabel('Task to track').selectOption({ index: 1 })
  await page.getByText(/^Task \d/).waitFor()
  return page
}

test('the user’s own rhythm rings on time, also with a clock that was set back, but never during recovery', async () => {
  await using app = await onWindows()
  let page = await work(app)
  await button(page, 'Rhythm list').click()
  await page.getByRole('menuitem', { name: 'New rhythm…' }).click()
  await page.getByLabel('Rhythm name').and(page.locator(':focus')).fill('Short')
  await button(page, '+ Beat').click()
  await page.getByLabel('When time runs out').selectOption('auto')
  await page.getByLabel('Repeat from the beginning').uncheck()
  await button(page, 'Save').click()
  await page.getByRole('button', { name: /^Short Work 25 min · Rest 5 min · Work 25 min/ }).waitFor()
  await page.getByLabel('Rhythm name').waitFor({ state: 'detached' })
  await button(page, 'New rhythm').and(page.locator(':focus')).waitFor()
  // The dialog can't be closed before saving has finished.
  const closed = async () => {
    await page.keyboard.press('Escape')
    return page.getByRole('dialog').isHidden()
  }
  await expect.poll(closed).toBe(true)

  // With a clock two hours before the session's start, the session's time doesn't advance.
  const start = Date.now() - 120 * MINUTE
  await setClock(app, start)
  await button(page, 'Rhythm list').click()
  await page.getByRole('menuitem', { name: /^Short/ }).click()
  await button(page, 'Rhythm · Work · 25:00 left').and(page.locator(':focus')).waitFor()
  await expect.poll(() => page.getByRole('timer').textContent()).toBe('0:00')

  // The beat ends at the moment when the session's header moves to another page.
  await page.evaluate(() => {
    new MutationObserver(() => {
      if (/Rhythm · Loading|previous task/.test(document.body.textContent))
        document.body.dataset.flickered = ''
    }).observe(document.body, { subtree: true, childList: true })
  })
  await Promise.all([button(page, 'Tasks').click(), setClock(app, start + 26 * MINUTE)])
  await button(page, 'Return to the active Vesk').waitFor()
  await expect.poll(() => bells(app)).toEqual(['Rest 5 min'])
  await expect.poll(() => page.locator('[data-flickered]').count()).toBe(0)

  await app.restart()
  page = await app.window()
  await button(page, 'Continue').waitFor()
  for (const [minutes, label] of [
    [27, 'Rest · 3:00'],
    [31, 'Work · 24:00'],
  ] as const) {
    await setClock(app, start + minutes * MINUTE)
    await button(page, `Rhythm · ${label} left`).waitFor()
  }
  await button(page, 'Continue').click()
  await button(page, 'End').waitFor()
  await setClock(app, start + 56 * MINUTE)
  await expect.poll(() => bells(app)).toEqual(['Work 25 min finished'])
  await expect.poll(() => menuBar(app)).toMatch(/ 0:00 · Work finished$/)
})

test('with long names, all controls of a session stay usable, at each width and in the floating timer', async () => {
  await using app = await onWindows()
  const page = await work(app)
  /** The controls that are covered or outside the window. */
  const outOfReach = (window: Page, controls: string) =>
    window.locator(controls).evaluateAll(all =>
      all.flatMap(control => {
        const { left, right, top, bottom } = control.getBoundingClientRect()
        const hit = (x: number) => control.contains(document.elementFromPoint(x, (top + bottom) / 2))
        return hit(left + 4) && hit(right - 4) ? [] : [control.ariaLabel ?? control.textContent]
      }),
    )
  for (const width of [1280, 900, 560]) {
    await page.setViewportSize({ width, height: 600 })
    await expect.poll(() => outOfReach(page, '.sess :is(button, select)')).toEqual([])
  }

  await button(page, 'Floating timer').click()
  const floating = await app.window('floating')
  await button(floating, 'Rhythm list').click()
  await floating.getByRole('menuitem', { name: /^90\/20/ }).waitFor()
  await expect.poll(() => outOfReach(floating, '[role=menuitem]')).toEqual([])
})

test('the times of a session, its task and its rhythm change in one frame', async () => {
  await using app = await onWindows()
  const page = await work(app)
  await button(page, 'Rhythm · Pomodoro 25/5').click()
  await page.getByRole('button', { name: /^Rhythm · Work/ }).waitFor()
  const changed = await page.evaluate(() => {
    const times = [...document.querySelectorAll('.sess :is(.clock, .count, .rhythm-keys)')]
    return new Promise<string[][]>(resolve => {
      const frames: string[][] = []
      const observer = new MutationObserver(changes => {
        const inFrame = times.filter(time => changes.some(({ target }) => time.contains(target)))
        if (frames.push(inFrame.map(time => time.className)) === 4) resolve(frames)
      })
      for (const time of times)
        observer.observe(time, { subtree: true, characterData: true, childList: true })
    })
  })
  for (const frame of changed) expect(frame).toContain('clock')
})

test('a rhythm that changed elsewhere is overwritten only after the user has seen the change', async () => {
  await using app = await onWindows()
  const page = await app.window()
  await button(page, 'Settings').click()
  await button(page, 'Rhythms').click()
  await page.getByRole('button', { name: /^50\/10/ }).click()
  await expect.poll(() => page.getByLabel('Rhythm name').isDisabled()).toBe(true)
  await button(page, 'Duplicate').click()
  await button(page, 'Save').click()
  await button(page, 'New rhythm').and(page.locator(':focus')).waitFor()
  const opened = async () => {
    await page.getByRole('button', { name: /^50\/10 copy/ }).click()
    return page.getByLabel('Rhythm name').isVisible()
  }
  await expect.poll(opened).toBe(true)
  await page.getByLabel('Rhythm name').fill('Mine')

  const own = () => page.evaluate(async () => (await orvanel.rhythm.list()).slice(3))
  const [seen] = await own()
  await page.evaluate(seen => orvanel.rhythm.save(seen.id, { ...seen, name: 'Theirs' }, seen), seen!)
  await app.run(({ ipcMain }) => {
    const answer = ipcMain.answer.bind(ipcMain)
    const saved = new Promise(done => Object.assign(globalThis, { finishSaving: done }))
    ipcMain.answer = async (...request) => {
      if (request[0] === 'rhythm:save') await saved
      return answer(...request)
    }
  })
  await button(page, 'Save').click()
  // Closing the dialog waits for the save, and leaves its error in view.
  await page.keyboard.press('Escape')
  await app.run(() => Reflect.get(globalThis, 'finishSaving')())
  await page.getByText('Current: Theirs').waitFor()
  expect(await own()).toMatchObject([{ name: 'Theirs' }])
  expect(await page.getByRole('alert').innerText()).toContain('changed on another device')
  await button(page, 'Use current version as base · keep my draft').click()
  await button(page, 'Save').click()
  await expect.poll(own).toMatchObject([{ id: seen!.id, name: 'Mine' }])

  await page.getByRole('button', { name: /^Mine/ }).click()
  const rest = page.getByLabel('Rest').last()
  await rest.click()
  // Under the pointer, an unticked box must not look ticked.
  expect(await rest.isChecked()).toBe(false)
  expect(await rest.evaluate(box => getComputedStyle(box).color)).toBe('rgba(0, 0, 0, 0)')
  await button(page, 'Cancel editing').click()
  await page.getByRole('button', { name: /^Mine/ }).click()
  await button(page, 'Delete').click()
  await button(page, 'Confirm delete').waitFor()
  expect(await own()).toHaveLength(1)
  await page.getByLabel('Rhythm name').focus()
  await button(page, 'Delete').focus()
  await page.keyboard.press('Enter')
  // Any sooner, it would be a slip, and not confirm.
  await pause(SLIP_MS)
  await page.keyboard.press('Enter')
  await expect.poll(own).toEqual([])
})
