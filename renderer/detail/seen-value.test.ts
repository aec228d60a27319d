import { expect, test } from 'vitest'
import { SeenValue } from './seen-value.ts'

test('a second write is based on the first one until a read shows that or a change from elsewhere', () => {
  const priority = new SeenValue<string | null>()
  priority.show(null)
  priority.wrote('high')
  priority.show(null)
  expect(priority.seen).toBe('high')
  priority.show('high')
  expect(priority.seen).toBe('high')
  priority.show('low')
  expect(priority.seen).toBe('low')
})
