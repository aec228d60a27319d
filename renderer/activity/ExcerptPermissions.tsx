import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import { Tick } from '../ui/Tick.tsx'
import { lines } from './format.ts'
import { ListField, useListText } from './ListField.tsx'
import type { Activity } from './use-activity.ts'

const TEXT_EDIT = 'com.apple.textedit'

/** The app and the sites whose text may be read. */
export function ExcerptPermissions({ activity: { state, busy, configure } }: { activity: Activity }) {
  const [origins, setOrigins] = useListText(state?.settings.contentOrigins)
  const disabled = !state || busy
  return (
    <Fold label={t('activityPanel.allowTextAndSelectionExcerpts')}>
      <div className="activity-settings">
        <p className="sum">{t('activityPanel.readsPartOfThePermittedForegroundDocumentEvery15')}</p>
        {orvanel.platform === 'macos' && (
          <Tick
            label={t('activityPanel.allowTextEditTextAndSelections')}
            checked={state?.settings.contentApps.includes(TEXT_EDIT) ?? false}
            disabled={disabled}
            onChange={allowed => configure({ contentApps: allowed ? [TEXT_EDIT] : [] })}
          />
        )}
        <ListField
          label={t('activityPanel.sitesAllowedForTextCollectionOnePerLine')}
          placeholder="https://example.com"
          value={origins}
          disabled={disabled}
          onChange={setOrigins}
        />
        <button
          type="button"
          className="btn"
          disabled={disabled}
          onClick={() => configure({ contentOrigins: lines(origins) })}
        >
          {t('activityPanel.savePermittedSites')}
        </button>
        <p className="sum">{t('activityPanel.alsoGrantPermissionForTheSameAddressUsingThe')}</p>
        <p className="sum">{t('activityPanel.observedContentDoesNotProveThatWorkWasCompleted')}</p>
      </div>
    </Fold>
  )
}
