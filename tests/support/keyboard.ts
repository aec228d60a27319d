import type { Page } from 'playwright-core'

/** Types Hangul through IME composition, and leaves the last syllable uncommitted. */
export async function compose(page: Page, text: string): Promise<void> {
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}

/** The name of the focused element. */
export const focused = (page: Page) =>
  page.evaluate(() => {
    // Not `activeElement`: without a focus, that is the body, whose text contains every name.
    const element = document.querySelector(':focus')
    return element?.getAttribute('aria-label') ?? element?.textContent
  })
