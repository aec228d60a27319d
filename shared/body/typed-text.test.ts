import { expect, it } from 'vitest'
import { decodeBody } from './decode.ts'
import { type Block, blockText, isList } from './document.ts'
import { encodeBody } from './envelope.ts'
import { bodyLinks } from './plain-text.ts'
import { BodySamples, ODD_WORDS } from './samples.ts'
import { typedDoc } from './typed-text.ts'

/** The lines that a card shows for a typed text, each list item with the marker of its list. */
function shown(text: string): string[] {
  const lines = (block: Block, indent = ''): string[] => {
    if (!isList(block)) return [blockText(block)]
    return block.content.flatMap(({ content: [first, ...nested] }, index) => {
      const marker = block.type === 'bulletList' ? '•' : `${block.attrs.start + index}.`
      return [`${indent}${marker} ${blockText(first)}`, ...nested.flatMap(list => lines(list, `${indent}  `))]
    })
  }
  return decodeBody(encodeBody(typedDoc(text))).doc.content.flatMap(block => lines(block))
}

it.each([
  '3. 9. 작가 통화\n3. 12. 도면 보냄\n3. 20. 개막',
  '1. 5. 출국\n1. 6. 귀국',
  '전시\n2026. 3. 10.',
  '[공지](필독) 회의실 변경',
  '+ 30000\n- 20000',
  '- 20000 택시\n- 15,000 점심',
  '삶이 있는 한 희망은 있다\n- 키케로',
  '5*3*2\n비밀번호: p*ss*w0rd',
  '1. 우유\n1. 빵',
  '1) 우유\n2) 빵',
  '1. 우유\n2. 빵',
])('shows what was typed: %j', text => expect(shown(text)).toEqual(text.split('\n')))

it('makes a list of what was typed as one', () => {
  expect(shown('장보기\n- 우유\n- 빵\n  - 통밀\n끝')).toEqual(['장보기', '• 우유', '• 빵', '  • 통밀', '끝'])
  const [list] = typedDoc('1. 우유\n2. 빵').content
  expect(list?.type).toBe('orderedList')
})

it('links the addresses', () => {
  const text = 'https://a.com/b를 보기\n- www.b.com\n- me@c.com'
  expect(bodyLinks(typedDoc(text))).toEqual(['https://a.com/b', 'https://www.b.com', 'mailto:me@c.com'])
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
    // Any bullet shows as the same one, and the spaces before it as nesting.
    const alike = (lines: readonly string[]) => lines.map(line => line.replace(/^\s*[-*•] /, '• ')).join('\n')
    expect(alike(shown(text))).toBe(alike(text.trimEnd().split(/\r?\n/)))
  }
})
