import { t } from '#shared/language/translate.ts'

/** What was in front while sessions ran, and what is recorded of it. */
export const ActivityPanel = () => (
  <section className="set-part">
    <h2>{t('settingsPanel.activity')}</h2>
    <p className="empty">{t('app.noActivityPage')}</p>
  </section>
)
