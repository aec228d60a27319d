import { beforeEach, describe, expect, test, vi } from 'vitest'
import { note, state, tag, task, vesk } from '#tests/support/records.ts'
import {
  DEFAULT_NOTE_VIEW,
  type NoteViewConfig,
  noteViewFingerprint,
  readNoteView,
  saveNoteView,
} from './note-view.ts'
import { NOTE_PRESETS, notePlace, notePlaceView, TASK_PRESETS, taskPlace, taskPlaceView } from './places.ts'
import { inRange, inTag, inTaskStatus, noteShown, revealTask, taskShown } from './shown.ts'
import {
  DEFAULT_TASK_VIEW,
  decodeTaskView,
  readTaskView,
  saveTaskView,
  type TaskViewConfig,
  taskViewFingerprint,
  viewKey,
} from './task-view.ts'
import { hiddenFields, progressLabel, tagsFor } from './vocabulary.ts'

/** Wednesday of the week of 7 to 13 September. */
const NOW = new Date(2026, 8, 9, 10, 30)

const view = (fields: Partial<TaskViewConfig> = {}): TaskViewConfig => ({ ...DEFAULT_TASK_VIEW, ...fields })
const notes = (fields: Partial<NoteViewConfig> = {}): NoteViewConfig => ({ ...DEFAULT_NOTE_VIEW, ...fields })

let storage: Map<string, string>
beforeEach(() => {
  storage = new Map()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, text: string) => storage.set(key, text),
  })
})

describe('the window remembers', () => {
  test('the last task view, with the old status "waiting" as "in progress"', () => {
    expect(readTaskView()).toEqual(DEFAULT_TASK_VIEW)
    const last = view({ where: 'v1', layout: 'kanban', sort: 'title', priority: 'none', tag: 'work' })
    saveTaskView({ ...last, status: 'waiting' })
    expect(readTaskView()).toEqual({ ...last, status: 'in_progress' })
    saveTaskView(DEFAULT_TASK_VIEW)
    expect(JSON.parse(storage.get('orvanel.taskView.v1')!)).toEqual({ version: 1, ...DEFAULT_TASK_VIEW })
  })

  test('the last note view as it was shown', () => {
    expect(readNoteView()).toEqual(DEFAULT_NOTE_VIEW)
    saveNoteView(notes({ group: 'category', category: 'plan', sort: 'title', tag: 'work' }))
    expect(readNoteView()).toEqual(notes({ sort: 'title', tag: 'work' }))
  })

  test('nothing if localStorage fails', () => {
    vi.stubGlobal('localStorage', undefined)
    saveTaskView(view({ layout: 'board' }))
    expect([readTaskView(), readNoteView()]).toEqual([DEFAULT_TASK_VIEW, DEFAULT_NOTE_VIEW])
  })

  test.each<[string, object]>([
    ['another version', { version: 2 }],
    ['an unknown layout', { layout: 'grid' }],
    ['an invalid priority', { priority: 'all' }],
    ['an empty tag', { tag: '' }],
    ['no place', { where: undefined }],
  ])('no task view that has %s', (_, fault) => {
    const stored = { version: 1, ...view({ layout: 'board', sort: 'title' }) }
    expect(decodeTaskView(JSON.stringify(stored)).layout).toBe('board')
    expect(decodeTaskView(JSON.stringify({ ...stored, ...fault }))).toEqual(DEFAULT_TASK_VIEW)
  })

  test('no invalid or overlong text', () => {
    const long = JSON.stringify({ version: 1, ...view({ layout: 'board' }), more: 'x'.repeat(1000) })
    for (const text of [null, '', '{', '[]', 'null', long])
      expect(decodeTaskView(text)).toEqual(DEFAULT_TASK_VIEW)
  })

  test('a note view without its tag if that is invalid, and none with an unknown key', () => {
    const stored = { version: 1, ...notes({ sort: 'title' }) }
    const read = (value: object) => {
      storage.set('orvanel.noteView.v1', JSON.stringify(value))
      return readNoteView()
    }
    expect(read({ ...stored, tag: 7 })).toEqual(notes({ sort: 'title' }))
    expect(read({ ...stored, more: 1 })).toEqual(DEFAULT_NOTE_VIEW)
  })
})

test('views that show the same have the same fingerprint', () => {
  expect(taskViewFingerprint(view({ sort: 'schedule', status: 'all' }))).toBe(taskViewFingerprint(view()))
  expect(taskViewFingerprint(view({ tag: 'a' }))).not.toBe(taskViewFingerprint(view()))
  expect(noteViewFingerprint(notes({ group: 'category' }))).toBe(noteViewFingerprint(notes()))
  expect(viewKey(view({ layout: 'board', range: 'week' }))).toBe('board|all|all|schedule|all')
  expect(viewKey(view({ where: 'v1', tag: 'a' }))).toBe('list|v1|all|none|all|schedule|all|tag:a')
})

describe('tasks are filtered', () => {
  test.each([
    ['due today', { dueDate: '2026-09-09' }, true, true],
    ['overdue', { dueDate: '2026-01-01' }, true, true],
    ['due on Sunday', { dueDate: '2026-09-13' }, false, true],
    ['due on Monday', { dueDate: '2026-09-14' }, false, false],
    ['meant for this week', { horizon: '2026-W37' }, false, true],
    ['meant for next week', { horizon: '2026-W38' }, false, false],
    ['left over from a past week', { horizon: '2025-W52' }, false, false],
    ['undated', {}, false, false],
    [
      'done today, due next month',
      { done: true, completedAt: NOW.toISOString(), dueDate: '2026-10-01' },
      true,
      true,
    ],
    [
      'done yesterday, due today',
      { done: true, completedAt: new Date(2026, 8, 8).toISOString(), dueDate: '2026-09-09' },
      false,
      false,
    ],
  ])('by its range: %s', (_, fields, today, week) => {
    expect([inRange(task(fields), 'today', NOW), inRange(task(fields), 'week', NOW)]).toEqual([today, week])
  })

  test('by status, which is "to do" if the state is deleted or belongs to another vesk', () => {
    const states = [state('doing', 'v1'), state('old', 'v1', { deletedAt: 'x' }), state('other', 'v2')]
    const standing = (stateId: string) => {
      const item = task({ workspaceId: 'v1', stateId })
      return [
        inTaskStatus(item, 'in_progress', states),
        inTaskStatus(item, 'todo', states),
        progressLabel(item, states),
      ]
    }
    expect(standing('doing')).toEqual([true, false, 'doing'])
    expect(standing('old')).toEqual([false, true, null])
    expect(standing('other')).toEqual([false, true, null])
  })

  test('by tag, where tags with the same name count as one, ignoring case', () => {
    const tags = [tag('b', 'work ', '2026-09-02'), tag('a', 'Work', '2026-09-01'), tag('c', 'home')]
    const item = task({ tagIds: ['B'] })
    expect(tagsFor(item, tags)).toEqual([{ key: 'work', name: 'Work', ids: ['a', 'b'] }])
    expect(['work', 'home', 'gone'].map(key => inTag(item, key, tags))).toEqual([true, false, false])
  })

  test('by all filters at once; the date board ignores the range', () => {
    const items = [
      task({ title: 'mine', workspaceId: 'v1', priority: 'high', dueDate: '2026-09-09' }),
      task({ title: 'later', workspaceId: 'v1', priority: 'high', dueDate: '2027-01-01' }),
      task({ title: 'minor', workspaceId: 'v1', priority: 'low', dueDate: '2026-09-09' }),
      task({ title: 'loose', priority: 'high', dueDate: '2026-09-09' }),
      note({ title: 'note', workspaceId: 'v1' }),
    ]
    const titles = (shown: TaskViewConfig) => taskShown(items, shown, NOW).map(item => item.title)
    const filtered = view({ where: 'v1', range: 'today', status: 'open', priority: 'high' })
    expect(titles(filtered)).toEqual(['mine'])
    expect(titles({ ...filtered, layout: 'board' })).toEqual(['mine', 'later'])
    expect(titles(view({ where: 'none' }))).toEqual(['loose'])
    expect(noteShown(items, notes({ where: 'v1', category: 'plan' }))).toEqual([items[4]])
  })

  test('until the filters that hide a task are cleared', () => {
    const hiding = view({
      where: 'v1',
      range: 'today',
      status: 'done',
      priority: 'high',
      tag: 'a',
      sort: 'title',
    })
    expect(revealTask(hiding, task(), NOW)).toEqual({
      view: view({ status: 'all', sort: 'title' }),
      released: ['vesk', 'date', 'status', 'priority', 'tag'],
    })
    expect(revealTask({ ...hiding, layout: 'board' }, task(), NOW).released).not.toContain('date')
    expect(revealTask(view(), task(), NOW)).toEqual({ view: view(), released: [] })
  })
})

describe('the sidebar', () => {
  test('marks the entry that opened the current view', () => {
    for (const { id, range, priority } of TASK_PRESETS)
      expect(taskPlace(taskPlaceView(view({ layout: 'board', tag: 'a' }), 'all', range, priority))).toBe(
        `preset:${id}`,
      )
    for (const { id, category, sort } of NOTE_PRESETS)
      expect(notePlace(notePlaceView(notes({ tag: 'a' }), 'all', category, sort))).toBe(`preset:${id}`)
    expect(taskPlace(taskPlaceView(view(), 'none'))).toBe('vesk:none')
    expect(notePlace(notePlaceView(notes(), 'v1'))).toBe('vesk:v1')
    expect([taskPlace(view({ tag: 'a' })), notePlace(notes({ tag: 'a' }))]).toEqual(['tag:a', 'tag:a'])
  })

  test('marks no entry once the user has changed the view', () => {
    const own = [
      view({ layout: 'board', range: 'today' }),
      view({ where: 'v1', status: 'open' }),
      view({ where: 'v1', tag: 'a' }),
      view({ priority: 'low' }),
    ]
    expect(own.map(taskPlace)).toEqual(own.map(() => null))
    expect([notes({ sort: 'title' }), notes({ where: 'v1' })].map(notePlace)).toEqual([null, null])
  })
})

test('a vesk hides the fields in its list, or none if the list is invalid', () => {
  const hidden = (text: string | null) => [...hiddenFields(vesk('v1', { hiddenFields: text }))]
  expect(hidden('["priority","colour","schedule"]')).toEqual(['schedule', 'priority'])
  expect([null, '{}', '["priority",1]', '['].map(hidden)).toEqual([[], [], [], []])
})
