import { useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { Fold } from '../ui/Fold.tsx'
import { ListForm } from './ListForm.tsx'
import type { Activity } from './use-activity.ts'
import type { Lists } from './use-lists.ts'

/** The apps and sites that are never recorded. */
export function Exclusions({ activity: { state, busy }, lists }: { activity: Activity; lists: Lists }) {
  const [open, setOpen] = useState(false)
  return (
    <Fold
      label={t('activityPanel.exclusions')}
      open={open}
      onToggle={next => setOpen(next || lists.isUnsaved('excludedApps', 'excludedSites'))}
    >
      <div className="activity-settings">
        <ListForm
          lists={lists}
          fields={[
            {
              name: 'excludedApps',
              label: t('activityPanel.appNameOrAppIDOnePerLine'),
              placeholder: t('activityPanel.forExampleTextEditOrComAppleTextEdit'),
            },
            {
              name: 'excludedSites',
              label: t('activityPanel.sitesIncludesSubdomains'),
              placeholder: t('activityPanel.forExampleExampleCom'),
            },
          ]}
          saveLabel={t('activityPanel.saveExclusions')}
          disabled={!state || busy}
        />
        <p className="sum">{t('activityPanel.appliesToFutureActivityAfterSavingYouCanDelete')}</p>
      </div>
    </Fold>
  )
}
