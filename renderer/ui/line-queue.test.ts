import { expect, test, vi } from 'vitest'
import { LineQueue } from './line-queue.ts'

test('a line whose storing throws comes back to the field, and the next one is stored', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  let field = ''
  const stored: string[] = []
  const lines = new LineQueue<string>(
    async line => {
      if (line === 'broken') throw new Error('No answer')
      stored.push(line)
      return true
    },
    {
      isEmpty: () => !field,
      show: line => {
        field = line
      },
      keep: () => {},
    },
  )
  void lines.add('broken')
  await lines.add('next')
  expect([stored, field, logged.mock.calls.length]).toEqual([['next'], 'broken', 1])
})
