import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import { lines } from './format.ts'
import { ListField, useListText } from './ListField.tsx'
import type { Activity } from './use-activity.ts'

/** The apps and sites that are never recorded. */
export function Exclusions({ activity: { state, busy, configure } }: { activity: Activity }) {
  const [apps, setApps] = useListText(state?.settings.excludedApps)
  const [sites, setSites] = useListText(state?.settings.excludedSites)
  return (
    <Fold label={t('activityPanel.exclusions')}>
      <div className="activity-settings">
        <div className="activity-fields">
          <ListField
            label={t('activityPanel.appNameOrAppIDOnePerLine')}
            placeholder={t('activityPanel.forExampleTextEditOrComAppleTextEdit')}
            value={apps}
            disabled={!state || busy}
            onChange={setApps}
          />
          <ListField
            label={t('activityPanel.sitesIncludesSubdomains')}
            placeholder={t('activityPanel.forExampleExampleCom')}
            value={sites}
            disabled={!state || busy}
            onChange={setSites}
          />
        </div>
        <button
          type="button"
          className="btn"
          disabled={!state || busy}
          onClick={() => configure({ excludedApps: lines(apps), excludedSites: lines(sites) })}
        >
          {t('activityPanel.saveExclusions')}
        </button>
        <p className="sum">{t('activityPanel.appliesToFutureActivityAfterSavingYouCanDelete')}</p>
      </div>
    </Fold>
  )
}
