import { expect, test } from 'vitest'
import { plainNotes } from './notes.ts'

test.each([
  ['2 < 3 & 4 > 3, 민아 <mina@example.com>\n다음 줄', '2 < 3 & 4 > 3, 민아 <mina@example.com>\n다음 줄'],
  ['준비물<br><br>노트 &amp; 펜&nbsp;', '준비물\n\n노트 & 펜'],
  [
    '<a href="https://meet.example.com/a?b=1&amp;c=2" target="_blank">회의실</a>에서',
    '회의실 (https://meet.example.com/a?b=1&c=2)에서',
  ],
  ['<A HREF="https://example.com/x"><u>https://example.com/x</u></A>', 'https://example.com/x'],
  ['<p>순서</p><ul><li>하나</li><li><b>둘</b></li></ul>끝', '순서\n- 하나\n- 둘\n끝'],
  ['&lt;b&gt;&#39;&#x1F600;&#999999999;&lt;/b&gt;', "<b>'😀&#999999999;</b>"],
])('%j reads %j', (stored, shown) => {
  expect(plainNotes(stored)).toBe(shown)
})

test('notes full of unclosed tags are read as fast as others', () => {
  const began = performance.now()
  plainNotes('<a href="'.repeat(100_000))
  plainNotes('<a href="x">'.repeat(50_000))
  expect(performance.now() - began).toBeLessThan(2000)
})
