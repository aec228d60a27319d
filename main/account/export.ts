import { ACTIVITY_COLUMNS, ActivityStore, CONTENT_COLUMNS } from '#main/activity/activity-store.ts'
import { DraftStore } from '#main/database/drafts.ts'
import type { Queryable, SqlValue } from '#main/database/queryable.ts'
import { writeChosenFile } from '#main/files/write-atomically.ts'
import { SYNCED_COLUMNS } from '#main/sync/synced-columns.ts'
import { t } from '#shared/language/translate.ts'
import type { AccountUser } from '#shared/records/account.ts'
import type { Draft } from '#shared/records/draft.ts'

type Row = Record<string, SqlValue>

/** All data of an account on this device, except for its pictures. */
export interface AccountExport {
  format: 'orvanel'
  version: 1
  exportedAt: string
  account: AccountUser
  sync: ExportSync
  imagesNotice: string
  data: Record<string, Row[]>
  /** Data that otherwise never leaves the device. */
  device: {
    drafts: Draft[]
    activity: Row[]
    activityContent: Row[]
    boardLayouts: Row[]
    boardAppearance: Row[]
    resourceBindings: Row[]
    calendarRecords: Row[]
  }
}

export interface ExportSync {
  hasSynced: boolean
  pendingUploads: number
}

export function exportAccountData(
  db: Queryable,
  account: AccountUser,
  { hasSynced, pendingUploads }: ExportSync,
): Promise<AccountExport> {
  return db.transaction(async () => {
    await new ActivityStore(db).prune()
    const data: AccountExport['data'] = {}
    for (const [table, columns] of Object.entries(SYNCED_COLUMNS)) {
      data[table] = await db.getAll(`SELECT id, ${columns.join(', ')} FROM ${table} ORDER BY id`)
    }
    return {
      format: 'orvanel',
      version: 1,
      exportedAt: new Date().toISOString(),
      account,
      sync: { hasSynced, pendingUploads },
      imagesNotice: t('images.exportWarning'),
      data,
      device: {
        drafts: await new DraftStore(db).list(),
        activity: await db.getAll(
          `SELECT ${ACTIVITY_COLUMNS.join(', ')} FROM local_activity ORDER BY started_at`,
        ),
        activityContent: await db.getAll(
          `SELECT ${CONTENT_COLUMNS.join(', ')} FROM local_activity_content ORDER BY observed_at`,
        ),
        boardLayouts: await db.getAll("SELECT key, value FROM kv WHERE key LIKE 'board:%' ORDER BY key"),
        boardAppearance: await db.getAll(
          `SELECT key, value FROM kv
            WHERE key LIKE 'board-appearance:%' OR key LIKE 'board-background:%' OR key LIKE 'board-ai:%'
            ORDER BY key`,
        ),
        resourceBindings: await db.getAll('SELECT id, local_target, local_args FROM resources ORDER BY id'),
        calendarRecords: await db.getAll(
          'SELECT session_id, status, calendar_event_id, synced_at FROM calendar_sync ORDER BY session_id',
        ),
      },
    }
  })
}

/** Writes the export atomically: a file with its name is always complete. */
export async function writeAccountExport(target: string, data: AccountExport): Promise<void> {
  await writeChosenFile(target, `${JSON.stringify(data, null, 2)}\n`)
}
