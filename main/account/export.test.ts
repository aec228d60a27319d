import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { DraftStore } from '#main/database/drafts.ts'
import { openTestDatabase } from '#main/database/testing.ts'
import { trashBackupPath, unfinishedBackup } from '#main/database/trash-start.ts'
import { folderForTest } from '#tests/support/test-folder.ts'
import { exportAccountData, writeAccountExport } from './export.ts'
import { profilePaths } from './profile-paths.ts'
import { removeAccountFiles } from './remove-files.ts'

let folder: string
beforeEach(() => {
  folder = folderForTest()
})

const user = { id: 'abcdef00-0000-4000-8000-000000000000', email: 'kim@example.com' }

test('an export has every table, deleted rows and data that never leaves the device', async () => {
  const db = await openTestDatabase()
  const empty = await exportAccountData(db, user, { hasSynced: false, pendingUploads: 0 })
  expect(Object.keys(empty.data)).toHaveLength(16)
  expect([...Object.values(empty.data), ...Object.values(empty.device)].flat()).toEqual([])

  await db.execute(
    "INSERT INTO items (id, kind, title, calendar_event_id, created_at, updated_at, deleted_at) VALUES ('i', 'task', '읽기', 'event', '', '', '2026')",
  )
  await db.execute(
    "INSERT INTO kv VALUES ('board:v', '{}'), ('board-ai:v', '1'), ('activity-browser-credentials', 'secret')",
  )
  await new DraftStore(db).save(user.id, 'Note', '{"text":"half"}')
  const full = await exportAccountData(db, user, { hasSynced: true, pendingUploads: 3 })
  expect(full.data.items).toMatchObject([{ id: 'i', title: '읽기', deleted_at: '2026' }])
  expect(full.device.drafts).toMatchObject([{ id: user.id, content: '{"text":"half"}' }])
  expect(full.device.boardLayouts).toEqual([{ key: 'board:v', value: '{}' }])
  expect(full.device.boardAppearance).toEqual([{ key: 'board-ai:v', value: '1' }])
  expect(JSON.stringify(full)).not.toContain('secret')

  const target = join(folder, 'export.json')
  writeFileSync(target, 'an older export')
  await writeAccountExport(target, full)
  expect(readFileSync(target, 'utf8')).toBe(`${JSON.stringify(full, null, 2)}\n`)
  expect(readdirSync(folder)).toEqual(['export.json'])

  mkdirSync(join(folder, 'taken'))
  await expect(writeAccountExport(join(folder, 'taken'), full)).rejects.toThrow()
  expect(readdirSync(folder).sort()).toEqual(['export.json', 'taken'])
})

const principal = { authOrigin: 'https://example.com', userId: user.id }

function profile() {
  const { directory } = profilePaths(folder, { kind: 'account', ...principal })
  const backup = trashBackupPath(folder, user.id)
  const files = [
    join(directory, 'orvanel.sqlite'),
    backup,
    unfinishedBackup(backup),
    trashBackupPath(folder, 'other'),
  ]
  for (const file of files) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, 'data')
  }
  return { directory, files }
}

test('deleting an account removes its profile and the copies of it', async () => {
  const { directory, files } = profile()
  await removeAccountFiles(folder, principal)
  expect(existsSync(directory)).toBe(false)
  expect(files.map(existsSync)).toEqual([false, false, false, true])
  await removeAccountFiles(folder, principal)
})

test('nothing is removed through a symbolic link', async () => {
  const { files } = profile()
  const elsewhere = folderForTest()
  rmSync(join(folder, 'profiles'), { recursive: true })
  symlinkSync(elsewhere, join(folder, 'profiles'), 'junction')
  await expect(removeAccountFiles(folder, principal)).rejects.toThrow('계정 저장 경로를 확인하지 못했습니다')
  expect(files.slice(1).map(existsSync)).toEqual([true, true, true])
})
