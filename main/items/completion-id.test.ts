import { expect, test } from 'vitest'
import { completionId } from './completion-id.ts'

test('a completion has the id that other devices give it', () => {
  expect(completionId('3f2c1a9e-0b7d-4c55-9a11-6e2f0c8d4b21', '2026-09-09')).toBe(
    'd20eb037-4e34-5278-b360-a155c1c45bbc',
  )
})
