import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { DEFAULT_ROOM_APPEARANCE } from '#shared/records/room-appearance.ts'
import { RoomModel, unsavedLook } from './room-model.ts'

let app: TestItems
let vesk: string
let saves: number
/** A test can replace each of these, to refuse or delay a call. */
let server: { save: () => Promise<void>; pick: () => Promise<string | null>; apply: () => Promise<string> }
beforeEach(async () => {
  app = await openTestItems()
  vesk = (await app.workspaces.create('봄호')).id
  saves = 0
  server = { save: async () => {}, pick: async () => null, apply: async () => OWN }
})

const OWN = 'data:image/jpeg;base64,QUJD'

async function openRoom(host: Partial<RoomModel['host']> = {}) {
  const { board } = app
  const room = new RoomModel(
    {
      board: {
        appearance: id => board.appearance(id),
        saveAppearance: async (id, settings) => {
          await server.save()
          saves++
          await board.saveAppearance(id, settings)
        },
        pickBackground: () => server.pick(),
      },
      backgroundAi: {
        apply: async () => board.applyGeneratedBackground(vesk, await server.apply()),
      },
    },
    vesk,
  )
  room.host = { removed: false, canLeaveItem: () => true, rememberDetail: () => {}, ...host }
  await room.load()
  return room
}

const stored = async () => (await app.board.appearance(vesk)).settings

test('a new room has the default appearance, and nothing is stored until it changes', async () => {
  const room = await openRoom()
  expect(room.state.settings).toEqual(DEFAULT_ROOM_APPEARANCE)
  await room.change({ background: 'photo' })
  expect([await room.flush(), saves, await stored()]).toEqual([true, 0, null])

  for (const shade of [17, 25, 40]) room.show({ shade })
  expect(unsavedLook(room.state)).toMatchObject({ settings: { shade: 40 }, seen: { shade: 16 } })
  await Promise.all([room.save(), room.save()])
  expect([saves, (await stored())?.shade, unsavedLook(room.state)]).toEqual([1, 40, null])
})

test('an appearance that could not be stored stays visible and blocks leaving until it is stored', async () => {
  const room = await openRoom()
  server.save = () => Promise.reject(new Error('저장 공간이 부족합니다'))
  await room.change({ background: 'sage' })
  expect(room.state).toMatchObject({
    settings: { background: 'sage' },
    error: '저장 공간이 부족합니다',
  })
  expect(await room.flush()).toBe(false)
  server.save = async () => {}
  expect([await room.flush(), room.state.error, (await stored())?.background]).toEqual([true, null, 'sage'])
})

test('an appearance that cannot be stored can be discarded', async () => {
  const room = await openRoom()
  server.save = () => Promise.reject(new Error('저장 공간이 부족합니다'))
  await room.change({ background: 'sage' })
  room.discard()
  expect([await room.flush(), room.state.settings]).toEqual([true, DEFAULT_ROOM_APPEARANCE])
})

test('a stored appearance that cannot be read is never overwritten', async () => {
  await app.kv.set(`board-appearance:${vesk}`, '{"from":"a later version"}')
  const room = await openRoom()
  expect(room.state.error).toContain('기존 설정은 보존했습니다')
  await room.change({ background: 'night' })
  await room.pick()
  expect([await room.flush(), saves]).toEqual([true, 0])
  expect(await app.kv.get(`board-appearance:${vesk}`)).toBe('{"from":"a later version"}')
})

test('the setting for where items open changes only if the open item can be left', async () => {
  const remembered: string[] = []
  let left = false
  const room = await openRoom({
    canLeaveItem: () => left,
    rememberDetail: detail => remembered.push(detail),
  })
  await room.change({ detail: 'side' })
  left = true
  await room.change({ detail: 'inline' })
  expect([remembered, (await stored())?.detail]).toEqual([['inline'], 'inline'])
})

test('while a picture is being chosen, nothing else can change, and a flush waits for it', async () => {
  const room = await openRoom()
  const chosen = Promise.withResolvers<string | null>()
  server.pick = async () => {
    await app.kv.set(`board-background:${vesk}`, OWN)
    return chosen.promise
  }
  const picking = room.pick()
  expect(room.state.picking).toBe(true)
  await room.change({ background: 'clay' })
  await expect(room.applyGenerated()).rejects.toThrow('배경 변경을 마친 뒤 다시 시도해 주세요')
  const flushed = room.flush()
  chosen.resolve(OWN)
  await picking
  expect(await flushed).toBe(true)
  expect(room.state).toMatchObject({ image: OWN, picking: false, settings: { background: 'custom' } })
  expect((await stored())?.background).toBe('custom')
})

test('applying a generated picture stores the other settings first, and the picture only once', async () => {
  const room = await openRoom()
  room.show({ shade: 5 })
  await room.applyGenerated()
  expect([saves, await room.flush(), saves]).toEqual([1, true, 1])
  expect(await stored()).toMatchObject({ background: 'custom', shade: 5 })
  server.apply = () => Promise.reject(new Error('적용할 생성 이미지가 없습니다'))
  await expect(room.applyGenerated()).rejects.toThrow('적용할 생성 이미지가 없습니다')
  expect(room.state.picking).toBe(false)
})
