import { expect, test } from 'vitest'
import type { TableName } from '#shared/records/tables.ts'
import { state, tag } from '#tests/support/records.ts'
import type { DataChange } from '#window-api/api.ts'
import { CatalogStore } from './catalog.ts'

type Read = PromiseWithResolvers<ReturnType<typeof tag>[]>

/** A catalog whose reads of tags are resolved by the test. Task states arrive at once. */
function openCatalog() {
  const reads: Read[] = []
  const followers = new Set<(change: DataChange) => void>()
  const catalog = new CatalogStore({
    taskStates: { list: async () => [state('doing', 'desk')] },
    tags: {
      list: () => {
        reads.push(Promise.withResolvers())
        return reads.at(-1)!.promise
      },
    },
    data: {
      onChanged: follower => {
        followers.add(follower)
        return () => followers.delete(follower)
      },
    },
  })
  return {
    catalog,
    reads,
    followers,
    change: (...tables: TableName[]) => {
      for (const follow of followers) follow({ tables })
    },
    names: () => catalog.getSnapshot().tags?.map(({ name }) => name),
  }
}

const settle = () => new Promise(done => setImmediate(done))

test('the lists stay ready while they are read again, and only the newest read is applied', async () => {
  const { catalog, reads, change, names } = openCatalog()
  catalog.subscribe(() => {})
  expect(catalog.getSnapshot()).toMatchObject({ ready: false, loading: true })
  reads[0]!.resolve([tag('1', '표지')])
  await settle()
  expect(catalog.getSnapshot()).toMatchObject({ ready: true, loading: false })

  change('items')
  expect(reads).toHaveLength(1)
  change('tags')
  change('items', 'task_states')
  expect(catalog.getSnapshot()).toMatchObject({ ready: true, loading: true })
  reads[2]!.resolve([tag('1', '표지'), tag('2', '전화')])
  await settle()
  reads[1]!.resolve([])
  await settle()
  expect(names()).toEqual(['표지', '전화'])
})

test('a write waits for the newest read, and is refused when that failed', async () => {
  const { catalog, reads, names } = openCatalog()
  catalog.subscribe(() => {})
  reads[0]!.resolve([tag('1', '표지')])
  await settle()

  catalog.refresh()
  const answers: boolean[] = []
  const write = catalog.settled().then(ready => answers.push(ready))
  catalog.refresh()
  reads[1]!.resolve([])
  await settle()
  expect(answers).toEqual([])
  reads[2]!.reject(new Error("Error invoking remote method 'tags:list': Error: 디스크를 읽지 못했어요"))
  await write
  expect(answers).toEqual([false])
  expect(catalog.getSnapshot().error).toBe('디스크를 읽지 못했어요')
  expect(names()).toEqual(['표지'])

  catalog.refresh()
  reads[3]!.resolve([tag('2', '전화')])
  expect(await catalog.settled()).toBe(true)
  expect(names()).toEqual(['전화'])
})

test('without subscribers, changes are not followed and a late answer is ignored', async () => {
  const { catalog, reads, followers, names } = openCatalog()
  const leave = catalog.subscribe(() => {})
  leave()
  reads[0]!.resolve([tag('1', '표지')])
  await settle()
  expect(followers.size).toBe(0)
  expect(names()).toBeUndefined()
  catalog.subscribe(() => {})
  reads[1]!.resolve([tag('2', '전화')])
  await settle()
  expect(names()).toEqual(['전화'])
})
