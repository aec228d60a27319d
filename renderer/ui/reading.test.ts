import { expect, test } from 'vitest'
import { NewestRead } from './reading.ts'

function setUp() {
  const reads = new NewestRead()
  const reported: string[] = []
  const start = () => {
    const { promise, resolve, reject } = Promise.withResolvers<string>()
    const done = reads.run(
      () => promise,
      answer => reported.push(answer),
      error => reported.push(`error: ${error}`),
    )
    return { resolve, reject, done }
  }
  return { reads, reported, start }
}

const settled = () => new Promise(done => setImmediate(done, 'waiting'))

test('only the newest read reports its answer or its failure', async () => {
  const { reported, start } = setUp()
  const [early, late, failing, newest] = [start(), start(), start(), start()]
  early.resolve('early')
  // An outdated read is done when the newest one is.
  expect(await Promise.race([early.done, settled()])).toBe('waiting')
  newest.resolve('newest')
  await Promise.all([early.done, newest.done])
  late.resolve('late')
  failing.reject(new Error('old'))
  await Promise.all([late.done, failing.done])
  expect(reported).toEqual(['newest'])
})

test('a cancelled read reports nothing; a failed one reports its error without Electron’s prefix', async () => {
  const { reads, reported, start } = setUp()
  const cancelled = start()
  reads.cancel()
  cancelled.resolve('cancelled')
  await cancelled.done
  const failing = start()
  failing.reject(new Error("Error invoking remote method 'items:list': Error: disk full"))
  await failing.done
  expect(reported).toEqual(['error: disk full'])
})

test('a read refused during a change of account is repeated when the account stays', async () => {
  const { reads, reported, start } = setUp()
  let tell = (_account: { phase: string }) => {}
  const onChanged = (listener: typeof tell) => {
    tell = listener
    return () => {}
  }
  Object.assign(globalThis, { orvanel: { account: { onChanged } } })
  const answers = [Promise.reject(new Error('Error: 계정 전환 중입니다')), Promise.resolve('read again')]
  await reads.run(
    () => answers.shift()!,
    answer => reported.push(answer),
    error => reported.push(error),
  )
  tell({ phase: 'preparing' })
  expect([reported, answers.length]).toEqual([[], 1])
  tell({ phase: 'idle' })
  await expect.poll(() => reported).toEqual(['read again'])

  const refused = start()
  refused.reject(new Error('계정 전환 중입니다'))
  await refused.done
  start().resolve('newer')
  tell({ phase: 'idle' })
  await expect.poll(() => reported).toEqual(['read again', 'newer'])
})
