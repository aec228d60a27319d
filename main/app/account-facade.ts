import type { BrowserWindow } from 'electron'
import type { AccountManager } from '#main/account/account-manager.ts'
import type { AccountFacade, ExportResult } from '#main/account/channels.ts'
import { exportAccountData, writeAccountExport } from '#main/account/export.ts'
import type { Departure } from '#main/ipc/departure.ts'
import { chooseSavePath } from '#main/openers/pickers.ts'
import type { Services } from '#main/profile/services.ts'
import { refusal } from '#shared/language/refusal.ts'
import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'

export interface AccountFacadeDeps {
  account: AccountManager
  services: Services | null
  departure: Departure
  getWindow(): BrowserWindow | null
  status(): AccountStatus
}

/** The operations on the account that windows can call. */
export function accountFacade(deps: AccountFacadeDeps): AccountFacade {
  const { account, services, departure, getWindow, status } = deps

  async function exportData(): Promise<ExportResult> {
    const { user } = account.status()
    if (!services || !user) throw refusal('exportNotOpened')
    return departure.export(async () => {
      const { hasSynced, pendingUploads } = await services.deviceSync.status()
      const path = await chooseExportFile(getWindow())
      if (path !== null) {
        const data = await exportAccountData(services.db, user, { hasSynced, pendingUploads })
        await writeAccountExport(path, data)
      }
      return { path, hasSynced, pendingUploads }
    })
  }

  return {
    status,
    signIn: () => departure.repeatable(() => account.signIn()),
    cancelSignIn: async () => account.cancelSignIn(),
    signOut: () => departure.repeatable(() => account.signOut()),
    deleteAccount: confirmation => departure.repeatable(() => account.deleteAccount(confirmation)),
    leaveAgain: () => departure.again(),
    exportData,
    adoption: async () => services?.adoption.state() ?? { offer: null, adoptedAt: null },
    async adopt() {
      if (!services) throw refusal('dataNotOpened')
      return services.adoption.adopt()
    },
  }
}

const chooseExportFile = (window: BrowserWindow | null) =>
  chooseSavePath(window, {
    title: t('index.exportOrvanelData'),
    // The same in every language and time zone, as `exportedAt` in the file is.
    defaultPath: `오르바넬-${new Date().toISOString().slice(0, 10)}.json`,
    filters: [{ name: 'JSON', extensions: ['json'] }],
  })
