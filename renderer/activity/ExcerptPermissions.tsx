import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import { Tick } from '../ui/Tick.tsx'
import { ListForm } from './ListForm.tsx'
import type { Activity } from './use-activity.ts'
import type { Lists } from './use-lists.ts'

const TEXT_EDIT = 'com.apple.textedit'

/** The app and the sites whose text may be read. */
export function ExcerptPermissions({
  activity: { state, busy, configure },
  lists,
}: {
  activity: Activity
  lists: Lists
}) {
  const [open, setOpen] = useState(false)
  const disabled = !state || busy
  return (
    <Fold
      label={t('activityPanel.allowTextAndSelectionExcerpts')}
      open={open}
      onToggle={next => setOpen(next || lists.isUnsaved('contentOrigins'))}
    >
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
        <ListForm
          lists={lists}
          fields={[
            {
              name: 'contentOrigins',
              label: t('activityPanel.sitesAllowedForTextCollectionOnePerLine'),
              placeholder: 'https://example.com',
            },
          ]}
          saveLabel={t('activityPanel.savePermittedSites')}
          disabled={disabled}
        />
        <p className="sum">{t('activityPanel.alsoGrantPermissionForTheSameAddressUsingThe')}</p>
        <p className="sum">{t('activityPanel.observedContentDoesNotProveThatWorkWasCompleted')}</p>
      </div>
    </Fold>
  )
}
