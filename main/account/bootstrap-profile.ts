import { databaseFault } from '#main/database/damage.ts'
import { type ProfilePaths, profilePaths } from './profile-paths.ts'
import type { SecureAccountStorage } from './storage.ts'

/** The result of opening the profile, for the rest of the launch. */
export interface ProfileBoot<Services> {
  services: Services | null
  paths: ProfilePaths | null
  /** The Electron session partition of every window. */
  partition: string
  error: null | 'storage-error' | 'profile-error'
  /** What is wrong with the profile's database, where that is known. */
  fault: ReturnType<typeof databaseFault>
}

/** Opens the profile of the account remembered on this device. Never fails: a failure is reported in `error`. */
export async function bootstrapProfile<Services>(
  root: string,
  storage: Pick<SecureAccountStorage, 'read'>,
  buildServices: (paths: ProfilePaths) => Promise<Services>,
): Promise<ProfileBoot<Services>> {
  let paths: ProfilePaths
  try {
    const record = storage.read()
    if (!record?.principal || record.deletion || record.closed) {
      return { services: null, paths: null, partition: 'account-login', error: null, fault: null }
    }
    const { authOrigin, userId } = record.principal
    paths = profilePaths(root, { kind: 'account', authOrigin, userId })
  } catch {
    const partition = 'account-recovery'
    return { services: null, paths: null, partition, error: 'storage-error', fault: null }
  }
  const partition = paths.partition!
  try {
    return { services: await buildServices(paths), paths, partition, error: null, fault: null }
  } catch (error) {
    console.error('[orvanel] 프로필을 열지 못했습니다:', error)
    return { services: null, paths, partition, error: 'profile-error', fault: databaseFault(error) }
  }
}
