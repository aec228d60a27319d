import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import type { RoomAppearance } from '#shared/records/room-appearance.ts'
import { folderForFile } from '#tests/support/test-folder.ts'
import type { Thumbnail } from './pictures.ts'

let app: TestItems
let vesk: string
const folder = folderForFile()
beforeEach(async () => {
  app = await openTestItems()
  vesk = (await app.workspaces.create('업무')).id
})

const look: RoomAppearance = { background: 'sage', shade: 45, tasks: 'cards', detail: 'side' }

/** A fake picture whose data is its size as text. */
const drawn = (width: number, height: number, bytes = 0): Thumbnail => ({
  width,
  height,
  resized: (width, height) => drawn(width, height, bytes),
  jpeg: () => Buffer.concat([Buffer.from(`${width}x${height}`), Buffer.alloc(bytes)]),
  png: () => Buffer.from(`${width}x${height}`),
})

function file(name: string, bytes = 1): string {
  const path = join(folder, name)
  writeFileSync(path, '')
  truncateSync(path, bytes)
  return path
}

const url = (type: string, text: string) =>
  `data:image/${type};base64,${Buffer.from(text).toString('base64')}`

test.each<[unknown, string | null]>([
  [look, null],
  [{ ...look, extra: 1 }, '보드 구성 형식이 올바르지 않습니다'],
  [{ ...look, shade: 46 }, '베스크의 배경 또는 보기 설정이 올바르지 않습니다'],
  [{ ...look, shade: 12.5 }, '베스크의 배경 또는 보기 설정이 올바르지 않습니다'],
  [{ ...look, background: 'custom' }, '먼저 배경 이미지를 선택하세요'],
])('saves the look %j', async (settings, sentence) => {
  const saved = app.board.saveAppearance(vesk, settings as RoomAppearance)
  if (sentence) await expect(saved).rejects.toThrow(sentence)
  else await saved
  expect(await app.board.appearance(vesk)).toEqual({ settings: sentence ? null : settings, image: null })
})

test('an unreadable appearance is kept, and nothing is written over it', async () => {
  const fitting = JSON.stringify(look).padEnd(1024)
  await app.kv.set(`board-appearance:${vesk}`, fitting)
  expect(await app.board.appearance(vesk)).toMatchObject({ settings: look })
  await app.kv.set(`board-appearance:${vesk}`, `${fitting} `)
  await expect(app.board.saveAppearance(vesk, look)).rejects.toThrow('기존 설정은 보존했습니다')
  expect(await app.kv.get(`board-appearance:${vesk}`)).toBe(`${fitting} `)
})

test('the largest background that can be chosen can be read again, and a damaged one is kept', async () => {
  app.pictures.choose = async () => file('wall.png')
  app.pictures.thumbnail = async () => drawn(10, 10, 6_291_424 - '10x10'.length)
  const image = await app.board.pickBackground(vesk)
  expect((await app.board.appearance(vesk)).image === image).toBe(true)

  await app.kv.set(`board-background:${vesk}`, url('png', 'room'))
  await expect(app.board.pickBackground(vesk)).rejects.toThrow('기존 이미지는 보존했습니다')
  expect(await app.kv.get(`board-background:${vesk}`)).toBe(url('png', 'room'))
})

const card = { id: 'a', kind: 'item', span: 1 }
const section = (id: string, cards: object[] = [], title = '') => ({ id, title, cards })
test.each([
  ['51 groups', Array.from({ length: 51 }, (_, n) => section(`s${n}`))],
  ['a card twice', [section('s', [card]), section('t', [card])]],
  ['a long title', [section('s', [], '가'.repeat(121))]],
  ['a card too wide', [section('s', [{ ...card, span: 4 }])]],
])('an older layout with %s is not read', async (_, sections) => {
  await app.kv.set(`board:${vesk}`, JSON.stringify({ sections }))
  await expect(app.board.load(vesk)).rejects.toThrow('기존 구성은 보존했습니다')
})

test('a chosen picture is scaled to a background that can be stored', async () => {
  app.pictures.choose = async () => file('wall.JPG')
  app.pictures.thumbnail = async () => drawn(4000, 3000)
  const image = await app.board.pickBackground(vesk)
  expect(image).toBe(url('jpeg', '2560x1920'))
  await app.board.saveAppearance(vesk, { ...look, background: 'custom' })
  expect(await app.board.appearance(vesk)).toEqual({ settings: { ...look, background: 'custom' }, image })

  app.pictures.thumbnail = async () => drawn(10, 10, 6 * 1024 * 1024)
  await expect(app.board.pickBackground(vesk)).rejects.toThrow('배경 이미지가 너무 큽니다')
  app.pictures.thumbnail = async () => drawn(0, 0)
  await expect(app.board.pickBackground(vesk)).rejects.toThrow('이 이미지를 읽을 수 없습니다')
  for (const path of [
    file('empty.png', 0),
    file('big.png', 32 * 1024 * 1024 + 1),
    file('a.bmp'),
    'a.png',
    folder,
  ]) {
    app.pictures.choose = async () => path
    await expect(app.board.pickBackground(vesk)).rejects.toThrow('이미지는 32MB 이하의')
  }
  app.pictures.choose = async () => null
  expect(await app.board.pickBackground(vesk)).toBe(null)
  expect(await app.board.appearance(vesk)).toMatchObject({ image })
})

test('a generated background changes nothing else in the room’s appearance', async () => {
  const image = url('jpeg', 'room')
  await app.board.applyGeneratedBackground(vesk, image)
  const settings = { background: 'custom', shade: 16, tasks: 'lists', detail: 'modal' }
  expect(await app.board.appearance(vesk)).toEqual({ settings, image })
  await app.board.saveAppearance(vesk, look)
  await app.board.applyGeneratedBackground(vesk, image)
  expect(await app.board.appearance(vesk)).toEqual({ settings: { ...look, background: 'custom' }, image })
})

test('a picture file of a vesk has a preview only on a device that has the file', async () => {
  app.pictures.thumbnail = async path => (path.endsWith('broken.png') ? Promise.reject() : drawn(600, 1800))
  const add = async (path: string) =>
    (await app.workspaces.addResource(vesk, 'file', path, '')).resources.at(-1)!.id
  const [here, broken] = [await add(file('plan.png')), await add(file('broken.png'))]
  expect(await app.board.preview(vesk, here)).toBe(url('png', '400x1200'))
  expect(await app.board.preview(vesk, broken)).toBe(null)

  // Two slashes begin the path of a server, which is asked only if the file was chosen on this device.
  const shared = await add(`/${file('shared.png')}`)
  expect(await app.board.preview(vesk, shared)).toBe(url('png', '400x1200'))
  await app.db.execute("UPDATE resources SET origin_device_id = 'there' WHERE id = ?", [shared])
  expect(await app.board.preview(vesk, shared)).toBe(null)

  await app.db.execute("UPDATE resources SET origin_os = 'windows'")
  expect(await app.board.preview(vesk, here)).toBe(null)
  await app.workspaces.bindResource(vesk, here, file('bound.png'))
  expect(await app.board.preview(vesk, here)).toBe(url('png', '400x1200'))
  await expect(app.board.preview(vesk, '../x')).rejects.toThrow('보드 식별자가 올바르지 않습니다')
})
