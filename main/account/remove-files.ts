import { lstat, realpath, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { trashBackupPath, unfinishedBackup } from '#main/database/trash-start.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { AccountPrincipal } from './identity.ts'
import { profilePaths } from './profile-paths.ts'

/** Removes a deleted account's files from this device. Refuses when a symbolic link leads elsewhere. */
export async function removeAccountFiles(
  userData: string,
  { authOrigin, userId }: Pick<AccountPrincipal, 'authOrigin' | 'userId'>,
): Promise<void> {
  const root = await realpath(userData)
  const { directory } = profilePaths(root, { kind: 'account', authOrigin, userId })
  const backup = trashBackupPath(root, basename(directory))
  const namespace = dirname(directory)
  for (const folder of [dirname(namespace), namespace, directory, dirname(backup)]) {
    if (!(await isFolderOrMissing(folder))) throw refusal('couldNotVerifyTheAccountStorageLocation')
  }
  // The backup made before the trash was first purged also holds all of the account's data.
  for (const path of [unfinishedBackup(backup), backup, directory]) {
    await rm(path, { recursive: true, force: true })
  }
}

async function isFolderOrMissing(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isDirectory()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return true
    throw error
  }
}
