import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'

/** Where the data is kept, and what signing out does to it. */
export const StorageNote = ({ syncs }: { syncs: boolean }) => (
  <div>
    <Fold label={t('accountControl.dataStorageAndSigningOut')}>
      <div className="account-fold">
        <p>{t('accountControl.afterSigningInYouCanKeepWorkingOffline')}</p>
        <p>
          {syncs
            ? t('accountControl.vesksTasksNotesCompletionsAndSessionsSyncAcrossDevices')
            : t('accountControl.thisAccountSDataIsStoredOnlyOnThis2')}
        </p>
        <p>{t('accountControl.signingOutReturnsYouToSignInYourData')}</p>
        <p>{t('accountControl.switchingAccountsChecksUnsavedWorkBeforeRestartingTheApp')}</p>
      </div>
    </Fold>
  </div>
)
