import { t } from '#shared/language/translate.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import type { SyncStatus } from '#shared/records/device-sync.ts'
import type { UpdateState } from '#shared/records/updates.ts'
import type { CalendarUi, RhythmRequest } from '../shell/requests.ts'
import { Dialog } from '../ui/Dialog.tsx'

export interface SettingsDialogProps {
  open: boolean
  rhythmRequest: RhythmRequest | null
  update: UpdateState | null
  account: AccountStatus
  sync: SyncStatus | null
  calendar: CalendarUi
  onConnectCalendar: () => void
  onCancelCalendar: () => void
  onClose: () => void
}

/** The settings, in sections. */
export const SettingsDialog = ({ open, onClose }: SettingsDialogProps) =>
  open && (
    <Dialog label={t('common.settings')} onClose={onClose}>
      <h1>{t('common.settings')}</h1>
    </Dialog>
  )
