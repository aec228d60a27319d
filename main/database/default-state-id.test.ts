import { expect, test } from 'vitest'
import { defaultStateId } from './default-state-id.ts'

test('every device derives the same default states of a vesk', () => {
  const vesk = '00000000-0000-4000-8000-000000000001'
  expect(defaultStateId(vesk, 'in_progress')).toBe('a10fe524-ce15-5c1c-929f-84e096b250f2')
  expect(defaultStateId(vesk, 'waiting')).toBe('b40d8a03-46f6-5551-90cb-0bf01b6b0d13')
})
