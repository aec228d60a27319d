import { expect, it } from 'vitest'
import { decodeBody } from './decode.ts'
import { type Block, blockText, isList, type TextNode } from './document.ts'
import { encodeBody } from './envelope.ts'
import { inlineMarkdown } from './markdown-writer.ts'
import { bodyLinks } from './plain-text.ts'
import { BodySamples, ODD_WORDS } from './samples.ts'
import { typedDoc } from './typed-text.ts'

/** The lines that a card shows for a typed text, with the signs for what is formatted and the marker of each list. */
function shown(text: string): string[] {
  const lines = (block: Block, indent = ''): string[] => {
    if (!isList(block)) {
      const signs = block.type === 'heading' ? `${'#'.repeat(block.attrs.level)} ` : ''
      return [signs + inlineMarkdown((block.content ?? []).map(withoutOwnLink), 0)]
    }
    return block.content.flatMap(({ content: [first, ...nested] }, index) => {
      const marker = block.type === 'bulletList' ? '•' : `${block.attrs.start + index}.`
      return [`${indent}${marker} ${lines(first)}`, ...nested.flatMap(list => lines(list, `${indent}  `))]
    })
  }
  return decodeBody(encodeBody(typedDoc(text))).doc.content.flatMap(block => lines(block))
}

/** An address that became a link by itself has no signs. */
const withoutOwnLink = ({ text, marks = [], ...node }: TextNode): TextNode => ({
  ...node,
  text,
  marks: marks.filter(mark => mark.type !== 'link' || !mark.attrs.href.endsWith(text)),
})

it.each([
  '3. 9. 작가 통화\n3. 12. 도면 보냄\n3. 20. 개막',
  '1. 5. 출국\n1. 6. 귀국',
  '전시\n2026. 3. 10.',
  '[공지](필독) 회의실 변경',
  '+ 30000\n- 20000',
  '- 20000 택시\n- 15,000 점심',
  '삶이 있는 한 희망은 있다\n- 키케로',
  '1. 우유\n1. 빵',
  '1) 우유\n2) 빵',
  '1. 우유\n2. 빵',
])('shows what was typed: %j', text => expect(shown(text)).toEqual(text.split('\n')))

it.each([
  '5*3*2, 5 * 3 m, 거실 4 * 6 m, *2*3*',
  '비밀번호: p*ss*w0rd p**ss**w0rd ab*cd*ef',
  '가격**은 별도, 배송비**는 무료 (*필수, *선택)',
  '(*필수) 이름 (*선택)',
  '*는 필수: 이름*, 전화*, 주소',
  '파일 *최종*.hwp',
  '# of guests: 12',
  '*.md *.txt, __init__.py, _id, a == b and c == d',
  'C:\\*temp\\*old \\*a\\* 홍*동, 김**, (*^^*) **',
  '![그림](https://a.kr/b.png)',
  '# ',
  '#태그',
])('reads no sign as markup: %s', text => {
  const blocks = typedDoc(text).content
  expect(blocks.flatMap(block => (isList(block) ? [] : [blockText(block)]))).toEqual([text])
})

it.each([
  ['## 회의 `npm test`', '회의 npm test'],
  ['**중요**한 것, *아주* 큰 것', '중요한 것, 아주 큰 것'],
  ['**모두 *다 같이* (10시)** 보기', '모두 다 같이 (10시) 보기'],
  ['**✅ 완료**, **※ 주의**, **「봄」**', '✅ 완료, ※ 주의, 「봄」'],
  ['참고:[공지](https://a.kr/b)를 [**여기**](mailto:a@b.kr)로', '참고:공지를 여기로'],
])('reads markdown: %s', (text, plain) => {
  expect(shown(text)).toEqual([text])
  expect(typedDoc(text).content.map(block => !isList(block) && blockText(block))).toEqual([plain])
})

it('makes a list of what was typed as one', () => {
  expect(shown('장보기\n- 우유\n- **빵**\n  - 통밀\n끝')).toEqual([
    '장보기',
    '• 우유',
    '• **빵**',
    '  • 통밀',
    '끝',
  ])
  const [list] = typedDoc('1. 우유\n2. 빵').content
  expect(list?.type).toBe('orderedList')
})

it('formats no more of a long text than can be stored', () => {
  const lines = Array.from({ length: 400 }, (_, n) => `${n}${' **가** *나* `다`'.repeat(12)}`)
  expect(shown(lines.join('\n'))).toEqual(lines)
})

it('links the addresses', () => {
  const text = 'https://a.com/b를 보기\n- www.b.com\n- me@c.com\n[D](https://d.com/e_(f))'
  expect(bodyLinks(typedDoc(text))).toEqual([
    'https://a.com/b',
    'https://www.b.com',
    'mailto:me@c.com',
    'https://d.com/e_(f)',
  ])
})

it('shows random lines as they were typed', () => {
  const samples = new BodySamples(3)
  const words = [
    ...ODD_WORDS,
    '+ ',
    '* ',
    '---',
    '> ',
    '~~',
    '</b>',
    '1) ',
    '20000',
    '[a](b)',
    '  ',
    '\n',
    '\n',
    '\r\n',
  ]
  for (let round = 0; round < 3000; round++) {
    const text = samples.many(14, () => samples.pick(words)).join('')
    // Any bullet shows as the same one, and the spaces before it as nesting. A tab may follow a heading's sign.
    const alike = (lines: readonly string[]) =>
      lines.map(line => line.replace(/^\s*[-*•] /, '• ').replace(/^(#{1,3})\t/, '$1 ')).join('\n')
    expect(alike(shown(text))).toBe(alike(text.trimEnd().split(/\r?\n/)))
  }
})
