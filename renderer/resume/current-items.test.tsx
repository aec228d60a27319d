import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { ResumeItem } from '#shared/records/ai.ts'
import { CurrentItems } from './CurrentItems.tsx'

test('an untitled note says so above its text, and an untitled task has its first line', () => {
  const item: ResumeItem = {
    ...{ id: 'note', kind: 'note', title: '', body: '첫 줄\n둘째 줄', status: null },
    ...{ updatedAt: '2026-09-01T00:00:00.000Z', truncated: false },
  }
  const items: ResumeItem[] = [item, { ...item, id: 'task', kind: 'task', status: 'todo' }]
  const context = {
    revision: '',
    workspaceId: '',
    workspaceName: '',
    sessions: [],
    itemsLimited: false,
    items,
  }
  const html = renderToStaticMarkup(<CurrentItems context={context} onOpen={() => {}} />)
  const read = (pattern: RegExp) => [...html.matchAll(pattern)].map(([, text]) => text)
  expect(read(/<button[^>]*>(.*?)<\/button>/g)).toEqual(['제목 없는 노트', '첫 줄'])
  expect(read(/resume-text">(.*?)</gs)).toEqual([item.body, item.body])
})
