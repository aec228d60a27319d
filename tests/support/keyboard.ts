import type { Page } from 'playwright-core'

/** Types Hangul through IME composition, and leaves the last syllable uncommitted. */
export async function compose(page: Page, text: string): Promise<void> {
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}

/** The name of the focused element. */
export const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  )
