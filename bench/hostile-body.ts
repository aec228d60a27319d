import { decide } from '#shared/body/decode.ts'
import { BODY_DOC_MAX_BYTES, encodeBody } from '#shared/body/envelope.ts'
import { openEditorPage } from '#tests/support/editor-page.ts'
import type { BenchRow } from './row.ts'

/** The longest time that a body may block a process. */
const LIMIT_MS = 200
/** Leaves space for the envelope around the text. */
const SIZE = BODY_DOC_MAX_BYTES - 80_000

const MINIFIED = 'f(a,b){x=a*b_c[1]};'
const oneLine = (unit: string, size: number) => unit.repeat(size / unit.length)
/** All lines differ, so that none is read from a cache. */
const lines = (unit: string, length: number) =>
  Array.from({ length: SIZE / length }, (_, n) => oneLine(unit, length) + n).join('\n')

const TEXTS: [name: string, text: string][] = [
  ['"www.a_" 4,000 times', 'www.a_'.repeat(4000)],
  ['100 KB of minified code', oneLine(MINIFIED, 100_000)],
  ['an address with 30,000 dots', `www.a${'.'.repeat(30_000)}a`],
  ['430 KB of stars in one line', oneLine('*a', SIZE)],
  ['430 KB of "www.a_" in lines', lines('www.a_', 600)],
  ['430 KB of emphasis in lines', lines('*a* ', 800)],
  ['430 KB of links in lines', lines('[a](b) ', 800)],
  ['430 KB of code in lines', lines(MINIFIED, 2000)],
]

/** Text that is slow to parse, in either process: pasted and saved, synced without an envelope, edited elsewhere. */
export function benchHostileBody(): BenchRow[] {
  return TEXTS.flatMap(([name, text]) => {
    const content = text
      .split('\n')
      .map(line => ({ type: 'paragraph', content: [{ type: 'text', text: line }] }))
    const floor = fastest(() => JSON.parse(JSON.stringify(content)))
    const { body, bodyDoc } = encodeBody({ type: 'doc', content })
    const row = (what: string, work: () => unknown): BenchRow => ({
      name: `${what} ${name}`,
      measured: fastest(work),
      floor,
      budget: { ms: LIMIT_MS },
    })
    return [
      row('saving', () => encodeBody({ type: 'doc', content })),
      row('reading', () => decide(text, null)),
      row('merging', () => decide(`!${body}`, bodyDoc)),
    ]
  })
}

/** The editor's own part, compared with pasting as many plain letters. */
export async function benchHostilePaste(): Promise<BenchRow[]> {
  const { page, close } = await openEditorPage()
  async function pasting(text: string) {
    await page.evaluate(() => window.editorPage.show(''))
    const editor = page.getByRole('textbox', { name: 'body', exact: true })
    await editor.click()
    return editor.evaluate((editor, text) => {
      const clipboardData = new DataTransfer()
      clipboardData.setData('text/plain', text)
      const started = performance.now()
      editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
      document.execCommand('insertText', false, ' ')
      document.body.getBoundingClientRect()
      if (editor.textContent.length < text.length / 2) throw new Error('Nothing was pasted')
      return performance.now() - started
    }, text)
  }
  try {
    const rows: BenchRow[] = []
    for (const [name, text] of TEXTS.slice(0, 2)) {
      const floor = await pasting('a'.repeat(text.length))
      rows.push({ name: `pasting ${name}`, measured: await pasting(text), floor, budget: { ms: LIMIT_MS } })
    }
    return rows
  } finally {
    await close()
  }
}

function fastest(work: () => unknown): number {
  const times = [1, 2, 3].map(() => {
    const started = performance.now()
    work()
    return performance.now() - started
  })
  return Math.min(...times)
}
