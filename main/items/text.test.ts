import { beforeEach, expect, test } from 'vitest'
import { countedFrom } from '#main/database/trash-time.ts'
import { decodeBody } from '#shared/body/decode.ts'
import type { Item } from '#shared/records/item.ts'
import { openTestItems, type TestItems } from './testing.ts'

let app: TestItems
let note: Item
beforeEach(async () => {
  app = await openTestItems()
  note = await app.items.create({ title: '회의', kind: 'note', body: '# 안건\n**하나**' })
})

const docOf = (item: Item) => decodeBody(item).key
const paragraph = (text: string) =>
  JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] })

test('the editor saves if the item is as it last saw it, and otherwise gets the newer one', async () => {
  await app.items.setNoteCategory(note.id, 'meeting', null)
  const saved = await app.items.save(note.id, { title: '회의록', doc: paragraph('둘'), seen: note })
  expect(saved).toMatchObject({ ok: true, item: { title: '회의록', body: '둘', noteCategory: 'meeting' } })

  const before = await app.everything()
  const stale = await app.items.save(note.id, { title: '회의', doc: '', seen: note })
  expect(stale).toEqual({ ok: false, current: await app.items.get(note.id) })
  expect(await app.everything()).toEqual(before)
})

test('an unchanged document keeps its stored text byte for byte', async () => {
  const legacy = await app.addTask('보고서', { body: '* 하나\n* 둘' })
  const title = '새 제목'
  expect(await app.items.save(legacy.id, { title, doc: docOf(legacy), seen: legacy })).toMatchObject({
    item: { title, body: '* 하나\n* 둘' },
  })
  expect(await app.stored(legacy.id)).not.toHaveProperty('bodyDoc')
  const { body, bodyDoc } = note
  expect(await app.items.setText(note.id, title, `${body}\n\n`)).toMatchObject({ title, body, bodyDoc })
})

test('markdown edited elsewhere keeps the formatting of the other blocks', async () => {
  const doc = JSON.parse(docOf(note))
  doc.content[1].content[0].marks = [{ type: 'highlight', attrs: { color: 'green' } }]
  await app.items.save(note.id, { title: note.title, doc: JSON.stringify(doc), seen: note })
  const highlighted = await app.stored(note.id)
  const edited = await app.items.setBody(note.id, `${highlighted.body}\n셋`)
  expect(decodeBody(edited).doc.content.slice(0, 2)).toEqual(decodeBody(highlighted).doc.content)
})

test('a body written by a newer version can be kept but not changed', async () => {
  const newer = await app.addTask('보고서', { body: '하나', bodyDoc: '{"v":2}' })
  await expect(app.items.setBody(newer.id, '둘')).rejects.toThrow('이 기기에서 읽을 수 없는 본문이라')
  const change = { title: '새 제목', doc: paragraph('둘'), seen: newer }
  await expect(app.items.save(newer.id, change)).rejects.toThrow('이 기기에서 읽을 수 없는 본문이라')
  expect(await app.items.save(newer.id, { ...change, doc: docOf(newer) })).toMatchObject({
    item: { title: '새 제목', body: '하나', bodyDoc: '{"v":2}' },
  })
})

test('a note left without text is deleted, and not shown in the trash; a task keeps its title', async () => {
  const emptied = await app.items.save(note.id, { title: ' ', doc: '', seen: note })
  expect(emptied).toMatchObject({ ok: true, item: { title: '', body: null, deletedAt: expect.any(String) } })
  expect([
    await app.items.list(),
    await app.items.trashed(countedFrom(app.clock.now().toISOString())),
  ]).toEqual([[], []])
  await expect(app.items.restore(note.id, null)).rejects.toThrow('휴지통에 있는 항목이 아닙니다')

  const task = await app.items.create({ title: '보고서', body: '글' })
  await expect(app.items.setText(task.id, ' ', '글')).rejects.toThrow('내용을 입력하세요')
  expect(await app.items.setBody(task.id, ' ')).toMatchObject({ title: '보고서', body: null })
  expect(await app.stored(task.id)).not.toHaveProperty('bodyDoc')
})

test('a window can open only links of the item', async () => {
  const { id } = await app.items.create({
    title: '글',
    body: '[여기](https://example.com/a) <javascript:alert(1)>',
  })
  expect(await app.items.linkTarget(id, 'https://example.com/a')).toBe('https://example.com/a')
  for (const href of ['https://example.com/', 'javascript:alert(1)', '']) {
    await expect(app.items.linkTarget(id, href)).rejects.toThrow('이 항목에 없는 링크입니다')
  }
})

test('text that a server cannot store is replaced before the body is hashed', async () => {
  const link = { type: 'link', attrs: { href: 'https://example.com/\0' } }
  const content = [{ type: 'text', text: 'a\0b\ud83d', marks: [link] }]
  const doc = JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content }] })
  const saved = await app.items.save(note.id, { title: '회\0의', doc, seen: note })
  const stored = await app.stored(note.id)
  expect(stored).toMatchObject({ title: '회\ufffd의', body: '[a\ufffdb\ufffd](https://example.com/\ufffd)' })
  expect(decodeBody(stored).state).toBe('doc')
  expect(saved).toEqual({ ok: true, item: stored })
})
