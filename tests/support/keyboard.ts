import type { Page } from 'playwright-core'

/** Composes Hangul as an input method does, and leaves the last syllable open. */
export async function compose(page: Page, text: string): Promise<void> {
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}

/** The name of what has the focus. */
export const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  )
