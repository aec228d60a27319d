import { decide } from '#shared/body/decode.ts'
import { type BodyDocument, docKey } from '#shared/body/document.ts'
import { encodeBody } from '#shared/body/envelope.ts'
import { markdownToDoc } from '#shared/body/markdown-reader.ts'
import { openEditorPage } from '#tests/support/editor-page.ts'
import type { BenchRow } from './row.ts'

/** Reading a body of 200 KB, as a window does while it renders, compared with parsing its envelope as JSON. */
export function benchBody(): BenchRow[] {
  const { body, bodyDoc } = encodeBody(longDoc())
  const floor = fastest(() => JSON.parse(bodyDoc!))
  const marked = encodeBody(longDoc(1))
  return [
    {
      name: 'decoding a body of 200 KB',
      measured: fastest(() => decide(body, bodyDoc)),
      floor,
      budget: 'frame',
    },
    { name: 'the same from its copy alone', measured: fastest(() => decide(body, null)), floor },
    {
      name: 'the same, merged with an edit from elsewhere',
      measured: fastest(() => decide(`${body}!`, bodyDoc)),
      floor,
    },
    {
      name: 'from its copy alone, with three marks in every line',
      measured: fastest(() => decide(marked.body, null)),
      floor,
    },
  ]
}

/** All work of a window for one typed letter, layout included, compared with the same in an empty body. */
export async function benchTyping(): Promise<BenchRow[]> {
  const { page, close } = await openEditorPage()
  async function typing(key: string) {
    await page.evaluate(key => window.editorPage.show(key), key)
    await page.getByRole('textbox', { name: 'body', exact: true }).click()
    return page.evaluate(async () => {
      const times: number[] = []
      for (let letter = 0; letter < 60; letter++) {
        const started = performance.now()
        document.execCommand('insertText', false, 'a')
        // The editor and the page around it continue their work in later tasks.
        for (let task = 0; task < 3; task++) {
          await new Promise<void>(done => {
            const { port1, port2 } = new MessageChannel()
            port1.onmessage = () => done()
            port2.postMessage(null)
          })
        }
        document.body.getBoundingClientRect()
        times.push(performance.now() - started)
      }
      return times.sort((a, b) => a - b)[30]!
    })
  }
  try {
    const floor = await typing('')
    return [
      {
        name: 'a letter typed into a body of 200 KB',
        measured: await typing(docKey(longDoc())),
        floor,
        budget: 'frame',
      },
    ]
  } finally {
    await close()
  }
}

function longDoc(markedEvery = 5): BodyDocument {
  const lines: string[] = []
  for (let size = 0; size < 200_000; size += new TextEncoder().encode(lines.at(-1)).length + 1) {
    const line = `${lines.length}번째 겨울을 난 화분 이야기에서 사람 이야기로 넘어간다. `.repeat(3)
    lines.push(
      lines.length % markedEvery
        ? line
        : `${line}**굵은 말** 그리고 ==표시한 말== [링크](https://example.com/a)`,
    )
  }
  return markdownToDoc(lines.join('\n'))
}

function fastest(work: () => unknown): number {
  let best = Number.POSITIVE_INFINITY
  for (let round = 0; round < 20; round++) {
    const started = performance.now()
    work()
    best = Math.min(best, performance.now() - started)
  }
  return best
}
