import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { paths } from '#local/desktop/paths.ts'
import { safeStorage } from '#local/desktop/system.ts'
import { SecureAccountStorage } from '#main/account/storage.ts'

export const testUser = { authOrigin: 'https://auth.example.com', email: 'mina@example.com', name: 'Mina' }

/**
 * Leaves a data folder as it is after someone has signed in, with the sign-in run out: the profile opens, and
 * nothing is fetched.
 */
export function rememberAccount(userData: string, userId = randomUUID()): string {
  mkdirSync(userData, { recursive: true })
  const own = paths.userData
  paths.userData = userData
  try {
    const storage = new SecureAccountStorage(join(userData, 'account-session.bin'), safeStorage)
    storage.remember({ ...testUser, userId }, {})
  } finally {
    paths.userData = own
  }
  return userId
}
