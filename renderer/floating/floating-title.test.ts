import { expect, test } from 'vitest'
import { note, task } from '#tests/support/records.ts'
import { floatingTitle } from './floating-title.ts'

test('a floating item without a title is named after its kind, not after its text', () => {
  const title = (item: ReturnType<typeof task>) =>
    floatingTitle(
      { kind: 'item', itemId: item.id },
      { item, conflict: null, session: null, workspaces: [], loaded: true },
    )
  const untitled = { title: '', body: '첫 줄' }
  expect([task(untitled), note(untitled)].map(title)).toEqual(['항목', '제목 없는 노트'])
})
