import { expect, it, vi } from 'vitest'
import { decide } from './decode.ts'
import { docToPlain } from './plain-text.ts'

// The real parser needs about a minute for a line that overflows the stack.
vi.mock('mdast-util-from-markdown', async original => {
  const { fromMarkdown } = await original<typeof import('mdast-util-from-markdown')>()
  return {
    fromMarkdown(text: string, options: object) {
      if (text.includes('deep')) throw new RangeError('Maximum call stack size exceeded')
      return fromMarkdown(text, options)
    },
  }
})

it('shows a line that the parser can’t handle as plain text, and reads the others', () => {
  expect(docToPlain(decide('**a**\n**deep**\n**b**', null).doc)).toBe('a\n**deep**\nb')
})
