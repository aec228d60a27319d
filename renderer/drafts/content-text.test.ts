import { expect, test } from 'vitest'
import { contentText } from './content-text.ts'

test('the readable text of a draft, without ids and other internal fields', () => {
  const draft = {
    kind: 'task',
    where: 'all',
    adding: { at: 'head', text: '우유' },
    itemId: '1f',
    editor: {
      entry: { title: '예전 제목', start: '2026-12-28T09:00:00+09:00', timeZone: 'Asia/Seoul' },
      scope: 'following',
      form: { title: '새 제목', start: '2026-12-29T10:00' },
    },
    expected: [{ workspaceName: '교정', source: 'selected' }],
    title: '주간 회의',
    pinned: true,
    lines: ['자료', 3],
    seen: '예전',
    updatedAt: '2026',
  }
  expect(contentText(draft)).toBe('우유\n\n새 제목\n\n2026-12-29 10:00\n\n교정\n\n주간 회의\n\n자료\n\n3')
  expect(contentText(null)).toBe('')
})
