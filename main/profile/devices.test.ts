import { expect, test } from 'vitest'
import type { SqlValue } from '#main/database/queryable.ts'
import { DAY } from '#main/items/testing.ts'
import { dice } from '#tests/support/dice.ts'
import { openTestServer, type TestDevice } from './testing.ts'

type Row = Record<string, SqlValue> & { id: string }

const ITEMS = 'SELECT * FROM items WHERE deleted_at IS'
const SESSIONS = 'SELECT * FROM sessions WHERE status ='
const VESKS = 'SELECT * FROM workspaces WHERE deleted_at IS NULL ORDER BY created_at, name'

const seeds = Array.from({ length: Number(process.env.SEEDS ?? 3) }, (_, index) => index + 1)

test.each(seeds)('devices apart for months end up equal and lose no text (seed %i)', async seed => {
  const random = dice(seed)
  const pick = <Value>(...values: Value[]): Value => values[random(values.length)]!
  const server = openTestServer()
  const devices: TestDevice[] = []
  for (const name of ['laptop', 'desktop', 'old laptop'].slice(0, 2 + (seed % 2))) {
    devices.push(await server.device(`${name} ${seed}`))
  }

  /** Each edit adds a unique word, so that lost text is noticed. */
  let words = 0
  const written = new Map<string, string>()
  const purged = new Set<string>()
  const restored = new Set<string>()
  async function write(id: string, text: string, save: (text: string) => Promise<unknown>) {
    const word = `낱말${++words}`
    await save(`${text} ${word}`.trim())
    written.set(word, id)
  }

  /** Random actions of a user on one device. Many are refused, such as deleting a missing item. */
  function actions({ db, items, sessions, tags, trash, workspaces, ...device }: TestDevice) {
    const any = async (sql: string) => pick(...(await db.getAll<Row>(sql)))
    const item = () => any(`${ITEMS} NULL ORDER BY created_at, title, body`)
    const binned = () => any(`${ITEMS} NOT NULL AND title <> '' ORDER BY created_at, title, body`)
    const session = (status: string) => any(`${SESSIONS} '${status}' ORDER BY started_at, log`)
    const vesk = async () => pick(null, (await any(VESKS)).id, (await any(VESKS)).id)
    const section = async (workspaceId: SqlValue) =>
      pick(null, ...(await items.listSections()).filter(row => row.workspaceId === workspaceId))?.id ?? null
    async function create(kind: 'task' | 'note') {
      const workspaceId = await vesk()
      const sectionId = kind === 'task' ? await section(workspaceId) : null
      const title = `낱말${++words}`
      written.set(title, (await items.create({ kind, title, workspaceId, sectionId })).id)
    }
    /** Deletes for good, and remembers the words that were deleted. */
    async function purge(table: string, remove: () => Promise<unknown>) {
      const before = await db.getAll<Row>(`SELECT * FROM ${table}`)
      await remove()
      const left = new Set(wordsIn(await db.getAll(`SELECT * FROM ${table}`)))
      for (const word of wordsIn(before)) if (!left.has(word)) purged.add(word)
    }
    async function restore() {
      const row = await binned()
      await items.restore(row.id, null)
      for (const word of wordsIn(row)) restored.add(word)
    }
    return [
      () => create('task'),
      () => create('task'),
      () => create('note'),
      async () => {
        const { id, title } = await item()
        await write(id, String(title), text => items.rename(id, text))
      },
      async () => {
        const { id, body } = await item()
        await write(id, String(body ?? ''), text => items.setBody(id, text))
      },
      async () => {
        const { id, title, body } = await any(
          `${ITEMS} NULL AND kind = 'note' ORDER BY created_at, title, body`,
        )
        await write(id, `${title} ${body ?? ''}`, text => items.setText(id, '', text))
      },
      async () => items.assign((await item()).id, await vesk()),
      async () => {
        const { id } = await item()
        const seen = (await items.get(id))!
        await items.setSection(id, { sectionId: await section(seen.workspaceId), seen })
      },
      async () => items.setDue((await item()).id, pick(null, '2026-05-01', '2026-06-01')),
      async () => items.setHorizon((await item()).id, pick(null, '2026', '2026-09')),
      async () => items.setTime((await item()).id, pick('09:00', '15:00'), null),
      async () => items.setRecur((await item()).id, pick('매일', '')),
      async () => items.toggle((await item()).id),
      async () => items.setKind((await item()).id, pick('task', 'note')),
      async () => {
        const { id } = await item()
        const { tagIds } = (await items.get(id))!
        await tags.setItem(id, { names: [pick('급함', '집')], keep: pick([], tagIds), seen: tagIds })
      },
      async () => items.remove((await item()).id),
      async () => items.remove((await item()).id),
      async () => {
        const { id } = await any(`${ITEMS} NULL AND kind = 'note' ORDER BY created_at, title, body`)
        await purge('items', () => items.setText(id, '', ''))
      },
      restore,
      restore,
      async () => {
        const { id } = await binned()
        await purge('items', () => items.purge(id))
      },
      async () => {
        const { id } = await session('discarded')
        await purge('sessions', () => sessions.purge(id))
      },
      () => purge('items', () => purge('sessions', trash.purgeExpired)),
      () => workspaces.create(pick('업무', '학습', '휴식')),
      async () => items.createSection((await any(VESKS)).id, pick('기획', '개발')),
      async () => pick(async () => {}, workspaces.delete.bind(workspaces))((await any(VESKS)).id),
      async () => {
        const gone = pick(...(await items.listSections()))
        await items.removeSection(gone.id, gone)
      },
      async () => {
        const started = await sessions.start((await any(VESKS)).id)
        await write(started.session.id, '', log => sessions.stop(started.session.id, log))
      },
      async () => {
        const { id, log } = await session('completed')
        await write(id, String(log), text => sessions.editLog(id, text, String(log)))
      },
      async () => sessions.trash((await session('completed')).id),
      async () => sessions.restore((await session('discarded')).id),
      device.sync,
      device.sync,
    ]
  }

  async function meet() {
    for (let round = 0; round < 3; round++) for (const device of devices) await device.sync()
    const [first, ...others] = await Promise.all(devices.map(device => device.shared()))
    for (const other of others) expect(other).toEqual(first)
  }

  async function expectAllReachable({ db, items, repo, workspaces }: TestDevice) {
    const vesks = (await workspaces.list()).map(({ id }) => id)
    const sections = await items.listSections()
    const living = await repo.list()
    for (const item of living) {
      expect([null, ...vesks]).toContain(item.workspaceId)
      if (item.sectionId)
        expect(sections).toContainEqual(
          expect.objectContaining({ id: item.sectionId, workspaceId: item.workspaceId }),
        )
      expect(item.dueDate && item.horizon).toBeFalsy()
      expect(item.recur && item.horizon).toBeFalsy()
    }
    const alive = new Set(
      [...living, ...(await db.getAll<Row>(`${SESSIONS} 'completed'`))].map(({ id }) => id),
    )
    const kept = new Set(
      wordsIn(
        await Promise.all(
          ['items', 'sessions', 'conflicts'].map(table => db.getAll(`SELECT * FROM ${table}`)),
        ),
      ),
    )
    // A word that one device purged must still exist if another device restored it.
    const wanted = (word: string, id: string) => !purged.has(word) || (alive.has(id) && restored.has(word))
    const lost = [...written].filter(([word, id]) => !kept.has(word) && wanted(word, id))
    expect(lost).toEqual([])
  }

  await devices[0]!.workspaces.create('업무')
  for (let step = 1; step <= 300; step++) {
    await pick<() => Promise<unknown>>(...actions(pick(...devices)))().catch(() => {})
    const minutes = random(40) ? 1 + random(50) : 40 * DAY
    for (const device of devices) device.pass(minutes)
    if (step % 50) continue
    await meet()
    await expectAllReachable(pick(...devices))
  }

  const [device] = devices as [TestDevice]
  for (const { id } of await device.repo.list()) await device.items.remove(id)
  await meet()
  expect(await devices.at(-1)!.repo.list()).toEqual([])
})

test('a session restored on one device and purged on another comes back whole', async () => {
  const server = openTestServer()
  const [laptop, desktop] = [await server.device('laptop'), await server.device('desktop')]
  const { id: vesk } = await laptop.workspaces.create('업무')
  const { session } = await laptop.sessions.start(vesk)
  laptop.pass(30)
  await laptop.sessions.stop(session.id, '초고')
  const rows = ({ db }: TestDevice) => db.getAll('SELECT * FROM sessions')
  const before = await rows(laptop)
  await laptop.sessions.trash(session.id)
  for (const device of [laptop, desktop]) await device.sync()

  await desktop.sessions.restore(session.id)
  await laptop.sessions.purge(session.id)
  for (const device of [laptop, desktop, laptop]) await device.sync()
  expect([await rows(laptop), await rows(desktop)]).toEqual([before, before])
  expect(await laptop.db.getAll('SELECT * FROM conflicts')).toEqual([])
})

test('the event of a purged session is looked for only once the purge is uploaded, since a restore elsewhere may undo it', async () => {
  const server = openTestServer()
  const [laptop, desktop] = [await server.device('laptop'), await server.device('desktop')]
  const { id: vesk } = await laptop.workspaces.create('업무')
  const { session } = await laptop.sessions.start(vesk)
  await laptop.sessions.stop(session.id, '초고')
  await laptop.sessions.trash(session.id)
  for (const device of [laptop, desktop]) await device.sync()

  await desktop.sessions.purge(session.id)
  expect(await desktop.ledger.listStray()).toEqual([])
  await desktop.sync()
  expect(await desktop.ledger.listStray()).toEqual([{ sessionId: session.id, calendarEventId: null }])
})

const wordsIn = (rows: unknown): string[] => JSON.stringify(rows).match(/낱말\d+/g) ?? []
