import type { Page } from 'playwright-core'

/** Types Hangul through IME composition, and leaves the last syllable uncommitted. */
export async function compose(page: Page, text: string): Promise<void> {
  const keys = await page.context().newCDPSession(page)
  await keys.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
}

/** Presses a key that the input method takes during composition. It keeps its name on macOS, but has no effect of its own. */
export async function pressInComposition(page: Page, key: string, { shift = false } = {}): Promise<void> {
  const keys = await page.context().newCDPSession(page)
  const press = { key, code: key, modifiers: shift ? 8 : 0, windowsVirtualKeyCode: 229 }
  await keys.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...press })
  await keys.send('Input.dispatchKeyEvent', { type: 'keyUp', ...press })
}

/** The name of the focused element. */
export const focused = (page: Page) =>
  page.evaluate(() => {
    // Not `activeElement`: without a focus, that is the body, whose text contains every name.
    const element = document.querySelector(':focus')
    return element?.getAttribute('aria-label') ?? element?.textContent
  })
