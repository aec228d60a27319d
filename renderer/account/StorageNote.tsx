import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'

/** Explains where the data is stored, and what happens to it on signing out. */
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
