import { decide } from '#shared/body/decode.ts'
import { encodeBody } from '#shared/body/envelope.ts'
import { markdownToDoc } from '#shared/body/markdown-reader.ts'
import type { BenchRow } from './row.ts'

/** Reading a body of 200 KB, which a window does while it draws, against parsing its envelope as JSON. */
export function benchBody(): BenchRow[] {
  const lines: string[] = []
  for (let size = 0; size < 200_000; size += new TextEncoder().encode(lines.at(-1)).length + 1) {
    const line = `${lines.length}. 겨울을 난 화분 이야기에서 사람 이야기로 넘어간다. `.repeat(3)
    lines.push(
      lines.length % 5 ? line : `${line}**굵은 말** 그리고 ==표시한 말== [링크](https://example.com/a)`,
    )
  }
  const { body, bodyDoc } = encodeBody(markdownToDoc(lines.join('\n')))
  const floor = fastest(() => JSON.parse(bodyDoc!))
  return [
    { name: 'decoding a body of 200 KB', milliseconds: fastest(() => decide(body, bodyDoc)), floor },
    { name: 'the same from its copy alone', milliseconds: fastest(() => decide(body, null)), floor },
    {
      name: 'the same, merged with an edit from elsewhere',
      milliseconds: fastest(() => decide(`${body}!`, bodyDoc)),
      floor,
    },
  ]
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
