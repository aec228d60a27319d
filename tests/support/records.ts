import { BLANK_ITEM, type Item } from '#shared/records/item.ts'
import type { Section } from '#shared/records/section.ts'
import type { Tag } from '#shared/records/tag.ts'
import type { TaskState } from '#shared/records/task-state.ts'
import type { Workspace } from '#shared/records/workspace.ts'

// Record builders for tests: pass only the fields that the test is about.

const at = '2026-09-01T00:00:00.000Z'
const stamps = { createdAt: at, updatedAt: at }

export const task = (fields: Partial<Item> = {}): Item => ({
  ...BLANK_ITEM,
  id: fields.title ?? 'task',
  kind: 'task',
  title: 'task',
  tagIds: [],
  ...stamps,
  ...fields,
})

export const note = (fields: Partial<Item> = {}): Item => task({ kind: 'note', ...fields })

export const vesk = (id: string, fields: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  sortOrder: 0,
  todoLabel: null,
  doneLabel: null,
  hiddenFields: null,
  resources: [],
  ...stamps,
  ...fields,
})

export const section = (id: string, workspaceId: string): Section => ({
  id,
  workspaceId,
  name: id,
  sortOrder: 0,
  ...stamps,
})

export const state = (id: string, workspaceId: string, fields: Partial<TaskState> = {}): TaskState => ({
  id,
  workspaceId,
  name: id,
  sortOrder: 0,
  deletedAt: null,
  ...stamps,
  ...fields,
})

export const tag = (id: string, name: string, createdAt = at): Tag => ({
  id,
  name,
  createdAt,
  updatedAt: createdAt,
  deletedAt: null,
})
