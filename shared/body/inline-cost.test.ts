import { expect, it } from 'vitest'
import { copyText } from './copy-range.ts'
import { decide } from './decode.ts'
import { textBlocks } from './document.ts'
import { encodeBody } from './envelope.ts'
import { parseInlineLine } from './inline-reader.ts'
import { inlineSource, markdownToDoc } from './markdown-reader.ts'
import { docToPlain } from './plain-text.ts'

const typed = (text: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text }] }],
})
const read = (copy: string) => docToPlain(decide(copy, null).doc)

it.each([
  ['addresses', `*a*${'www.a_'.repeat(600)}`],
  ['dots in an address', `*a* www.a${'.'.repeat(2000)}a`],
  ['minified code', 'f(a,b){x=a*b_c[1]};'.repeat(600)],
])('keeps a line of %s that is beyond the budget as it stands, and reads the others', (_, line) => {
  expect(read(`**a**\n${line}\n**b**`)).toBe(`a\n${line}\nb`)
  expect(encodeBody(typed(line)).body).toBe(line)
  expect(copyText(line, 0, line.length)).toBe(line)
})

it('reads a long paragraph of ordinary text', () => {
  const sentence = '겨울을 난 화분 이야기에서 **사람** 이야기로 [넘어간다](https://example.com/a). '
  expect(read(sentence.repeat(80))).toBe(
    '겨울을 난 화분 이야기에서 사람 이야기로 넘어간다. '.repeat(80).trim(),
  )
})

it('stops parsing when a body’s budget is used up, and saves that body unchanged', () => {
  const lines = Array.from({ length: 200 }, (_, n) => `${'*a* '.repeat(200)}${n}`)
  const copy = lines.join('\n')
  const shown = read(copy).split('\n')
  expect([shown[0], shown.at(-1)]).toEqual([`${'a '.repeat(200)}0`, lines.at(-1)])
  expect(encodeBody(markdownToDoc(copy)).body).toBe(copy)
})

it.each([
  (n: number) => `- 자료 ${n} https://example.com/articles/2026/${n}/some_long-title?from=list`,
  (n: number) => `**결정 ${n}** 다음 주까지 *초고*를 쓰고 \`build\`를 확인한다`,
  (n: number) =>
    n % 100 === 99 ? `**${n}**` : `INFO user_id=${n} request_id=abc_${n} path=/api/v1/get_items ${n}`,
])('keeps the formatting of an ordinary note that is too long for an envelope: %#', line => {
  const lines = Array.from({ length: 4000 }, (_, n) => line(n))
  const doc = markdownToDoc(lines.join('\n'))
  expect(textBlocks(doc).at(-1)!.content).toEqual(parseInlineLine(inlineSource(lines.at(-1)!).text))
  expect(encodeBody(doc)).toEqual({ body: lines.join('\n'), bodyDoc: null })
})
