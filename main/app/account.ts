import { mkdirSync } from 'node:fs'
import { app, session, shell } from 'electron'
import { AccountManager } from '#main/account/account-manager.ts'
import type { AuthConfig } from '#main/account/configuration.ts'
import { profilePaths } from '#main/account/profile-paths.ts'
import { removeAccountFiles } from '#main/account/remove-files.ts'
import { authorizeAccount } from '#main/account/sign-in.ts'
import type { SecureAccountStorage } from '#main/account/storage.ts'
import type { ProfileGate } from '#main/ipc/profile-gate.ts'
import type { Services } from '#main/profile/services.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { Departure } from './departure.ts'

export interface AccountDeps {
  root: string
  storage: SecureAccountStorage
  config: AuthConfig | null
  services: Services | null
  gate: ProfileGate
  departure: Departure
  announce(): void
  showRestartRequired(): void
}

/** The account manager, with what a change of account means for the open profile and its windows. */
export function createAccount(deps: AccountDeps): AccountManager {
  const { root, storage, config, services, gate, departure, announce, showRestartRequired } = deps

  function notify(status: AccountStatus): void {
    const { phase, state } = status
    if (phase !== 'idle' || isClosed(status)) services?.activity.interrupt()
    services?.deviceSync.apply(status)
    if (phase === 'idle' && state === 'signed-in') {
      queueMicrotask(() => account.checkClosed().catch(() => {}))
    }
    if (departure.holdsBack(status)) return
    if (phase === 'idle') gate.resume()
    if (phase === 'restarting') {
      services?.images.stop()
      gate.commitRestart()
      showRestartRequired()
    }
    announce()
  }

  const account: AccountManager = new AccountManager({
    storage,
    config,
    apiOrigin: config?.apiUrl,
    notify,
    prepareLeave: changingProfile => gate.prepareLeave(changingProfile),
    openUrl: url => shell.openExternal(url),
    async authorizeFn(...args) {
      const result = await authorizeAccount(...args)
      const { directory } = profilePaths(root, { kind: 'account', ...result.principal })
      mkdirSync(directory, { recursive: true, mode: 0o700 })
      return result
    },
    async beforeDurableChange() {
      await services?.deviceSync.disconnect()
      await services?.images.clearCache()
    },
    async cleanupAccount(principal) {
      if (services) throw new Error('자료를 닫은 뒤 계정 삭제를 다시 확인하세요')
      const { partition } = profilePaths(root, { kind: 'account', ...principal })
      const stored = session.fromPartition(partition!)
      await stored.clearStorageData()
      await stored.clearCache()
      await removeAccountFiles(root, principal)
    },
    restart() {
      try {
        app.relaunch()
      } finally {
        app.quit()
      }
    },
  })
  return account
}

/** The account is gone, or on its way out. */
export const isClosed = ({ state }: Pick<AccountStatus, 'state'>): boolean =>
  state === 'deleted' || state === 'deleting'
