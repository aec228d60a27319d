import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { TaskViewService } from '#main/views/saved-view-service.ts'
import type { Image } from '#shared/records/image.ts'
import type { CardPlace, VeskCard } from '#shared/records/vesk-card.ts'
import { positionBetween } from './position-keys.ts'

let app: TestItems
let vesk: string
beforeEach(async () => {
  app = await openTestItems()
  vesk = (await app.workspaces.create('업무')).id
})

const keysOf = (cards: VeskCard[]) => cards.map(card => card.key)
const keys = async () => keysOf(await app.cards.list(vesk))
const move = async (key: string, place: CardPlace) =>
  keysOf(await app.cards.move(vesk, key, place, await keys()))

/** Adds notes with these ids, in this order. */
async function notes(...ids: string[]) {
  for (const id of ids) {
    await app.addTask(id, { kind: 'note', workspaceId: vesk })
    app.pass(1)
  }
}

const image: Image = {
  id: 'picture',
  workspaceId: '',
  ...{ storageAttempt: 'a', name: 'p.png', mime: 'image/png', width: 1, height: 1, bytes: 1 },
  ...{ createdAt: '2026', updatedAt: '2026', deletedAt: null, tagIds: [] },
}

test('a board has an automatic order until a card is moved', async () => {
  await notes('a', 'b')
  await app.workspaces.addResource(vesk, 'file', '/plan.PNG', '')
  await app.workspaces.addResource(vesk, 'file', '/plan.pdf', '')
  const cards = await app.cards.list(vesk)
  const file = cards[3]!.key
  expect(keysOf(cards)).toEqual(['tasks:', 'note:a', 'note:b', file])
  expect(cards.some(card => card.placed)).toBe(false)
  expect(await app.rows('vesk_cards')).toEqual([])

  expect(await move('note:b', { before: 'note:a' })).toEqual(['tasks:', 'note:b', 'note:a', file])
  expect(await app.rows('vesk_cards')).toMatchObject([
    ...[{ position: 'i' }, { position: 'r' }, { ref_id: 'b', position: 'm' }, { position: 'x' }],
  ])
  await notes('c')
  expect(await move('tasks:', { end: true })).toEqual(['note:b', 'note:a', file, 'note:c', 'tasks:'])
  expect(await move('tasks:', { after: 'note:b' })).toEqual(['note:b', 'tasks:', 'note:a', file, 'note:c'])
})

test('a move is refused if the order has changed since the window read it', async () => {
  await notes('a', 'b')
  const seen = await keys()
  const before = await app.everything()
  const refused: [string, unknown, string[], string][] = [
    ['note:a', { end: true }, ['tasks:', 'note:b', 'note:a'], '카드 순서가 바뀌었어요. 다시 해 보세요'],
    ['note:c', { end: true }, seen, '카드를 찾을 수 없습니다'],
    ['note:a', { end: true, before: 'note:b' }, seen, '카드를 놓을 자리를 확인하세요'],
    ['note:a', { before: 'note:c' }, seen, '카드 순서가 바뀌었어요. 다시 해 보세요'],
  ]
  for (const [key, place, order, sentence] of refused) {
    await expect(app.cards.move(vesk, key, place as CardPlace, order)).rejects.toThrow(sentence)
  }
  expect(await app.everything()).toEqual(before)
})

test.each<[string, CardPlace, number]>([
  ['into one gap', { after: 'note:a' }, 2],
  ['to the end', { end: true }, 3],
])('ten thousand moves %s leave keys that are short and differ', async (_, place, index) => {
  await notes('a', 'b', 'c')
  let order = await keys()
  let longest = 0
  for (let round = 0; round < 10_000; round++) {
    // Of the last two cards, the one that isn't at the target position yet.
    const moved = order[index === 2 ? 3 : 2]!
    order = keysOf(await app.cards.move(vesk, moved, place, order))
    expect(order.indexOf(moved)).toBe(index)
    const positions = (await app.rows('vesk_cards')).map(row => String(row.position))
    expect(new Set(positions).size).toBe(4)
    longest = Math.max(longest, ...positions.map(position => position.length))
  }
  expect([longest, await keys()]).toEqual([64, order])
})

test('moving and adding cards in two windows gives the same order as in a plain list', async () => {
  await notes('a', 'b', 'c')
  let seed = 11
  const pick = <Value>(values: Value[]): Value => {
    seed = (seed * 48271) % 2147483647
    return values[seed % values.length]!
  }
  let list = await keys()
  const windows = [{ seen: list }, { seen: list }]
  for (let step = 0; step < 600; step++) {
    const window = pick(windows)
    const [key, target] = [pick(window.seen), pick(window.seen)]
    const side = pick(['before', 'after', 'end'] as const)
    const place = (side === 'end' ? { end: true } : { [side]: target }) as CardPlace
    if (step % 50 === 0) {
      list = [...list, `note:${(await app.cards.createNote(vesk, { title: '글' })).item.id}`]
    } else if (window.seen.join() !== list.join()) {
      await expect(app.cards.move(vesk, key, place, window.seen)).rejects.toThrow('카드 순서가 바뀌었어요')
    } else {
      const answer = keysOf(await app.cards.move(vesk, key, place, window.seen))
      const others = list.filter(other => other !== key)
      if (side === 'end') list = [...others, key]
      else if (key !== target)
        list = others.toSpliced(others.indexOf(target) + (side === 'after' ? 1 : 0), 0, key)
      expect(answer).toEqual(list)
    }
    window.seen = await keys()
    expect([step, window.seen]).toEqual([step, list])
  }
})

test('when two devices place the same card, the older position counts', async () => {
  await notes('a', 'b', 'c')
  await move('note:a', { end: true })
  const row = (id: string, createdAt: string, refId: string, position: string) =>
    app.db.execute(
      `INSERT INTO vesk_cards (id, workspace_id, kind, ref_id, position, created_at, updated_at)
       VALUES (?, ?, 'note', ?, ?, ?, ?)`,
      [id, vesk, refId, position, createdAt, createdAt],
    )
  await row('newer', '2027', 'b', '1')
  expect(await keys()).toEqual(['tasks:', 'note:b', 'note:c', 'note:a'])
  await row('older', '2025', 'a', '1')
  expect(await keys()).toEqual(['note:a', 'tasks:', 'note:b', 'note:c'])

  await app.db.execute("UPDATE vesk_cards SET position = 'i' WHERE deleted_at IS NULL")
  const [, second, , last] = await keys()
  const order = await move(last!, { before: second! })
  expect(order.indexOf(last!)).toBe(order.indexOf(second!) - 1)
  const live = (await app.rows('vesk_cards')).filter(card => !card.deleted_at)
  expect(new Set(live.map(card => card.position)).size).toBe(4)
})

test('a note in the trash keeps its place on the board', async () => {
  await notes('a', 'b')
  await move('note:b', { before: 'tasks:' })
  await app.items.remove('b')
  expect(await keys()).toEqual(['tasks:', 'note:a'])
  await app.items.restore('b', null)
  expect(await keys()).toEqual(['note:b', 'tasks:', 'note:a'])
})

test('new notes, sections, views and pictures come last', async () => {
  await notes('a')
  const { item } = await app.cards.createNote(vesk, { title: '', body: '글' })
  const section = await app.items.createSection(vesk, '기획')
  const prefs = { layout: 'list', where: 'all', group: 'none', range: 'all' } as const
  const view = await new TaskViewService(app).save(null, '오늘', prefs, null)
  await app.cards.attachView(vesk, 'task_view', view.id)
  await app.cards.attachView(vesk, 'task_view', view.id)
  const picture = { ...image, workspaceId: vesk }
  expect(await app.cards.recordImage(picture)).toEqual(picture)
  expect(await app.cards.recordImage({ ...picture, name: 'other' })).toEqual(picture)
  const added = [`note:${item.id}`, `section:${section.id}`, `task_view:${view.id}`, 'image:picture']
  expect(await keys()).toEqual(['tasks:', 'note:a', ...added])

  await expect(app.cards.detach(vesk, 'note:a')).rejects.toThrow('떼어 낼 보기를 찾을 수 없습니다')
  await app.cards.detach(vesk, `task_view:${view.id}`)
  expect(await keys()).not.toContain(`task_view:${view.id}`)
  await expect(app.cards.attachView(vesk, 'note_view', view.id)).rejects.toThrow('보기를 찾을 수 없습니다')
  await expect(app.cards.createNote(vesk, { title: 1 as never })).rejects.toThrow('노트 내용을 확인하세요')
})

test('no position is written before the cards of the other devices are downloaded', async () => {
  const section = await app.items.createSection(vesk, '기획')
  const file = (await app.workspaces.addResource(vesk, 'file', '/a.png', '')).resources[0]!.id
  await notes('a')
  await app.db.execute("DELETE FROM kv WHERE key = 'sync:vesk-cards:v1'")
  app.sync.synced = false
  const order = await keys()
  const syncing = '카드 순서를 동기화하고 있어요'
  await expect(app.cards.move(vesk, 'note:a', { end: true }, order)).rejects.toThrow(syncing)
  await expect(app.items.createSection(vesk, '개발')).rejects.toThrow(syncing)
  await expect(app.cards.recordImage({ ...image, workspaceId: vesk })).rejects.toThrow(syncing)
  expect(await app.rows('images')).toEqual([])
  await app.items.removeSection(section.id, section)
  await app.cards.removeFile(vesk, file)

  app.sync.synced = true
  await app.cards.recordSnapshot()
  app.sync.synced = false
  await move('note:a', { before: 'tasks:' })
})

test('the board of an older version is converted to cards once', async () => {
  await notes('a', 'b')
  await app.addTask('task', { workspaceId: vesk })
  const cards = [
    { id: 'b', kind: 'item', span: 2 },
    { id: 'task', kind: 'item', span: 1 },
    { id: 'gone', kind: 'image', span: 1 },
  ]
  const layout = { sections: [{ id: 's', title: '', cards }] }
  await app.kv.set(`board:${vesk}`, '{')
  expect(await keys()).toEqual(['tasks:', 'note:a', 'note:b'])
  await app.kv.set(`board:${vesk}`, JSON.stringify(layout))
  expect(await app.cards.list(vesk)).toMatchObject([
    { key: 'tasks:', placed: true },
    { key: 'note:b', placed: true },
    { key: 'note:a', placed: false },
  ])
  await app.db.execute('DELETE FROM vesk_cards')
  expect(await keys()).toEqual(['tasks:', 'note:a', 'note:b'])
})

test('appending to a long board gives it new keys when they have grown too long', async () => {
  await notes('a')
  await move('note:a', { before: 'tasks:' })
  let last = 'i'
  while (positionBetween(last, null).length <= 64) last = positionBetween(last, null)
  await app.db.execute("UPDATE vesk_cards SET position = ? WHERE kind = 'tasks'", [last])
  const { cards } = await app.cards.createNote(vesk, { title: '끝' })
  expect(cards.map(card => card.kind)).toEqual(['note', 'tasks', 'note'])
})
