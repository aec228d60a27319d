import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderForTest } from '#tests/support/test-folder.ts'
import { openSyncDatabase } from './open-sync-database.ts'
import { syncFiles } from './testing.ts'

test('opening fails, and does not hang, when the worker cannot be loaded', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = folderForTest()
  const options = { ...syncFiles, file: join(folder, 'a.sqlite'), workerFile: join(folder, 'missing.js') }
  await expect(openSyncDatabase(options)).rejects.toThrow('missing.js')
})
