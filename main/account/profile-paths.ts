import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { normalizeAuthOrigin, normalizeUserId } from './identity.ts'

export type ProfileKey = { kind: 'local' } | { kind: 'account'; authOrigin: string; userId: string }

/** Where a profile keeps its data. */
export interface ProfilePaths {
  directory: string
  database: string
  calendarToken: string
  /** The windows' own storage. */
  partition?: string
  seedDefaults: boolean
  account: boolean
}

/** One folder for each user of each back end; data from before the first sign-in is in `root` itself. */
export function profilePaths(root: string, key: ProfileKey): ProfilePaths {
  if (key.kind === 'local') return { ...filesIn(root), seedDefaults: true, account: false }
  const namespace = createHash('sha256').update(normalizeAuthOrigin(key.authOrigin)).digest('hex')
  const userId = normalizeUserId(key.userId)
  return {
    ...filesIn(join(root, 'profiles', namespace, userId)),
    partition: `persist:account-${namespace}-${userId}`,
    seedDefaults: false,
    account: true,
  }
}

const filesIn = (directory: string) => ({
  directory,
  database: join(directory, 'orvanel.sqlite'),
  calendarToken: join(directory, 'google-token.bin'),
})
