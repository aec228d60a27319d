import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type Axe from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { seedGoogle } from '#local/google/seed.ts'
import { en } from '#shared/language/en.ts'
import { ko } from '#shared/language/ko.ts'
import { magazine, magazineInEnglish } from './pictures/magazine.ts'
import { startWithCalendar, synced } from './support/account.ts'
import { startApp } from './support/app.ts'
import { tour } from './support/tour.ts'
import { stuckParts } from './support/wheel.ts'

declare const axe: typeof Axe
const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

/** Treated as errors too, though axe rates them only as moderate. */
const STRUCTURE_RULES = ['region', 'page-has-heading-one', 'landmark-one-main']

/**
 * Elements whose accessible name differs from their text on purpose: a longer form ("Today, 3 open", a full
 * date), a note's first line, or their purpose if they show a value.
 */
const NAMED_OTHERWISE = [
  '.nav-row > .side-row',
  '.note-text',
  '.cal-mini button',
  '.cal-date',
  '.cal-ev',
  '.cal-hit',
  '.cal-filters button',
  '.cal .head [aria-haspopup=menu]',
].join()

async function violations(page: Page): Promise<string[]> {
  if (await page.evaluate(() => typeof axe === 'undefined')) await page.evaluate(axeSource)
  return page.evaluate(
    async ([structureRules, namedOtherwise]) => {
      // An animated colour can have a low contrast for a moment, which doesn't matter.
      for (const animation of document.getAnimations()) {
        if (Number.isFinite(animation.effect?.getComputedTiming().endTime)) animation.finish()
      }
      const nameRule = 'label-content-name-mismatch'
      const { violations } = await axe.run({
        elementRef: true,
        resultTypes: ['violations'],
        rules: { [nameRule]: { enabled: true } },
      })
      return violations
        .filter(
          ({ id, impact }) => impact === 'serious' || impact === 'critical' || structureRules.includes(id),
        )
        .flatMap(({ id, nodes }) =>
          nodes
            .filter(({ element }) => id !== nameRule || !element?.matches(namedOtherwise))
            .map(({ html }) => `${id}: ${html.slice(0, 200)}`),
        )
    },
    [STRUCTURE_RULES, NAMED_OTHERWISE] as const,
  )
}

/** The icons and ticks that can't be seen with a contrast theme of Windows, which replaces background colours. */
async function hiddenIcons(page: Page): Promise<string[]> {
  await page.emulateMedia({ forcedColors: 'active' })
  const hidden = await page.locator('.ui-icon:not([aria-checked=false] *)').evaluateAll(icons => {
    const background = (element: Element) => getComputedStyle(element).backgroundColor
    return icons
      .filter(icon => background(icon) === background(icon.closest('.check') ?? document.body))
      .map(icon => icon.className)
  })
  await page.emulateMedia({ forcedColors: null })
  return hidden
}

test('axe finds no serious problem on the sign-in screen', async () => {
  await using app = await startApp()
  const page = await app.window()
  await page.getByRole('combobox').waitFor()
  expect(await violations(page)).toEqual([])
})

test.for([
  { lang: 'ko', texts: ko, work: magazine, width: 1440, height: 800, dark: false },
  { lang: 'en-GB', texts: en, work: magazineInEnglish, width: 560, height: 560, dark: true },
])(
  'every screen is reached by keyboard and scrolls, and axe finds nothing serious: $lang, $width px, dark $dark',
  async ({ lang, texts, work, width, height, dark }) => {
    await using device = await startWithCalendar('device')
    const { app, google, account } = device
    seedGoogle(google)
    await app.quit()
    await app.start([`--lang=${lang}`])
    const { page } = await synced(app)
    await page.setViewportSize({ width, height })
    await app.run(({ desktop }, dark) => {
      desktop.dark = dark
    }, dark)

    for (const [screen, show] of Object.entries(await tour(app, account.cloud, work, texts))) {
      const window = (await show()) ?? page
      expect.soft(await violations(window), screen).toEqual([])
      expect.soft(await stuckParts(window), screen).toEqual([])
      expect.soft(await hiddenIcons(window), screen).toEqual([])
    }
  },
)
