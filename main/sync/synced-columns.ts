import type { ItemRow } from '#main/items/item-repository.ts'

/**
 * The synced tables, in the order of their triggers, and their columns besides `id`. All other tables and
 * columns stay on the device.
 */
export const SYNCED_COLUMNS = {
  task_states: ['workspace_id', 'name', 'sort_order', 'created_at', 'updated_at', 'deleted_at'],
  tags: ['name', 'created_at', 'updated_at', 'deleted_at'],
  images: [
    'tag_ids',
    'workspace_id',
    'storage_attempt',
    'name',
    'mime',
    'width',
    'height',
    'bytes',
    'created_at',
    'updated_at',
    'deleted_at',
  ],
  vesk_cards: ['workspace_id', 'kind', 'ref_id', 'position', 'created_at', 'updated_at', 'deleted_at'],
  note_views: ['name', 'config', 'created_at', 'updated_at', 'deleted_at'],
  task_views: ['name', 'config', 'created_at', 'updated_at', 'deleted_at'],
  task_timeboxes: ['item_id', 'start_at', 'end_at', 'created_at', 'updated_at', 'deleted_at'],
  task_sections: ['workspace_id', 'name', 'sort_order', 'created_at', 'updated_at', 'deleted_at'],
  rhythms: ['name', 'beats', 'repeat', 'advance', 'sort_order', 'created_at', 'updated_at', 'deleted_at'],
  workspace_groups: ['name', 'sort_order', 'created_at', 'updated_at', 'deleted_at'],
  workspaces: [
    'todo_label',
    'done_label',
    'hidden_fields',
    'name',
    'sort_order',
    'rhythm',
    'created_at',
    'updated_at',
    'deleted_at',
    'group_id',
  ],
  resources: [
    'workspace_id',
    'kind',
    'target',
    'label',
    'sort_order',
    'args',
    'open_on_start',
    'origin_os',
    'origin_device_id',
  ],
  // A column that `ItemRow` lacks would never be stored.
  items: [
    'state_id',
    'tag_ids',
    'kind',
    'note_category',
    'title',
    'body',
    'body_doc',
    'workspace_id',
    'done',
    'completed_at',
    'due_date',
    'deadline_date',
    'horizon',
    'start_time',
    'end_time',
    'recur',
    'progress',
    'priority',
    'section_id',
    'note_origin',
    'created_at',
    'updated_at',
    'deleted_at',
  ] as const satisfies (keyof ItemRow)[],
  item_completions: ['item_id', 'completed_at', 'round'],
  sessions: [
    'group_id',
    'segments',
    'task_intervals',
    'workspace_id',
    'workspace_name',
    'started_at',
    'stopped_at',
    'log',
    'status',
    'origin_device_id',
    'discarded_at',
  ],
  conflicts: ['table_name', 'row_id', 'device_id', 'fields', 'theirs', 'mine', 'created_at', 'resolved_at'],
} as const

export type SyncedTable = keyof typeof SYNCED_COLUMNS

/** Only the server writes conflicts; a device only uploads that one is resolved. */
export const UPLOAD_COLUMNS: Record<SyncedTable, readonly string[]> = {
  ...SYNCED_COLUMNS,
  conflicts: ['resolved_at'],
}

export const UPDATE_ONLY: ReadonlySet<SyncedTable> = new Set(['conflicts'])

export const TABLES = Object.keys(UPLOAD_COLUMNS) as SyncedTable[]
