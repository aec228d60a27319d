import { expect, test } from 'vitest'
import { linkTarget } from './link-target.ts'
import { connected, googleHour, ME } from './testing.ts'

test('only addresses in an event’s notes are opened', async () => {
  const { me, client, march } = await connected()
  const description =
    '<a href="https://meet.example.com/a_(b)">회의실</a>. https://example.com/x를 보세요, www.b.com, file:///etc/passwd'
  me.insert(ME, { ...googleHour(2), description })
  const [event] = await march()
  const target = (address: string) => linkTarget(client, event!, address)
  for (const address of ['https://meet.example.com/a_(b)', 'https://example.com/x']) {
    expect(await target(address)).toBe(address)
  }
  for (const address of ['https://example.com/', 'https://www.b.com', 'file:///etc/passwd']) {
    await expect(target(address)).rejects.toThrow('없는 링크입니다')
  }
})
