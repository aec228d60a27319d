import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import type { TaskViewPrefs } from '#shared/records/saved-view.ts'
import { NoteViewService, TaskViewService } from './saved-view-service.ts'

let app: TestItems
let views: TaskViewService
beforeEach(async () => {
  app = await openTestItems()
  views = new TaskViewService(app)
})

const prefs: TaskViewPrefs = { layout: 'list', where: 'all', group: 'none', range: 'today' }
const CHANGED = '저장된 보기가 변경되거나 삭제되었습니다. 다시 불러오거나 새 보기로 저장하세요'

test('a view is saved with its defaults, changed only if the caller saw its current version, and removed', async () => {
  const view = await views.save(null, ` ${'가'.repeat(120)} `, { ...prefs, priority: 'all' }, null)
  expect(view).toMatchObject({
    name: '가'.repeat(120),
    config: { ...prefs, sort: 'schedule', status: 'all' },
  })
  expect(await app.rows('task_views')).toMatchObject([
    {
      config:
        '{"version":1,"layout":"list","where":"all","group":"none","range":"today","sort":"schedule","status":"all"}',
    },
  ])

  const { status, sort, ...rest } = view.config
  const seen = { ...view, config: { status, sort, ...rest } }
  const waiting = await views.save(view.id, '대기', { ...prefs, status: 'waiting' }, seen)
  expect(await views.list()).toEqual([waiting])
  await expect(views.save(view.id, '대기', prefs, seen)).rejects.toThrow(CHANGED)
  await expect(views.remove(view.id, view)).rejects.toThrow(CHANGED)
  await views.remove(view.id, waiting)
  await expect(views.remove(view.id, waiting)).rejects.toThrow(CHANGED)
  expect(await views.list()).toEqual([])
})

test.each<[unknown, string, string]>([
  [{ ...prefs, priority: 'high' }, '', '우선순위 조건은 아직 보기에 저장할 수 없습니다'],
  [{ ...prefs, tag: 'x' }, '', '작업 보기 설정을 읽지 못했습니다'],
  [{ ...prefs, layout: 'cards' }, '', '작업 보기 설정을 읽지 못했습니다'],
  [null, '', '작업 보기 설정을 읽지 못했습니다'],
  [prefs, ' ', '보기 이름은 1~120자로 입력하세요'],
  [{ ...prefs, where: 'gone' }, '보기', '보기에 사용할 베스크를 확인하세요'],
])('refuses to save %j as "%s"', async (given, name, sentence) => {
  await expect(views.save(null, name, given as TaskViewPrefs, null)).rejects.toThrow(sentence)
  expect(await app.rows('task_views')).toEqual([])
})

test('notes have their own views, and one that a newer version saved doesn’t hide the others', async () => {
  const notes = new NoteViewService(app)
  const vesk = await app.workspaces.create('업무')
  const config = { layout: 'cards', where: vesk.id, group: 'none', category: 'plan', sort: 'title' } as const
  const view = await notes.save(null, '기획', config, null)
  await app.workspaces.delete(vesk.id)
  expect([await notes.list(), await views.list()]).toEqual([[view], []])

  const newer = JSON.stringify({ ...config, version: 2, layout: 'map', colour: 'red' })
  await app.db.execute('UPDATE note_views SET config = ?', [newer])
  const [seen] = await notes.list()
  expect(seen).toEqual({ ...view, config: { ...config, layout: 'list' } })
  const second = await notes.save(null, '회의', { ...config, where: 'all' }, null)
  await notes.save(seen!.id, '계획', { ...seen!.config, where: 'all' }, seen!)
  expect((await notes.list()).find(({ id }) => id === second.id)).toEqual(second)
  expect(await app.rows('note_views')).toMatchObject([{ name: '계획' }, { name: '회의' }])
})
