import { t } from '#shared/language/translate.ts'
import { Choice } from '../ui/Choice.tsx'
import { Notice } from '../ui/Notice.tsx'
import { LanguageSettings } from './LanguageSettings.tsx'
import { useDeviceSetting } from './use-device-setting.ts'

interface AppearanceSectionProps {
  /** True while the settings are open. */
  active: boolean
  /** True while the account is being changed. */
  busy: boolean
}

/** The colour scheme (light, dark or the system's) and the language. */
export function AppearanceSection({ active, busy }: AppearanceSectionProps) {
  const unreadable = t('settingsPanel.couldNotReadTheAppearanceSetting')
  const { value, error, choose } = useDeviceSetting(orvanel.appearance, active, unreadable)
  return (
    <>
      <section className="set-part">
        <h2>{t('settingsPanel.appearance2')}</h2>
        <Choice
          label={t('settingsPanel.appearance2')}
          options={[
            { value: 'system', label: t('settingsPanel.useSystemSetting') },
            { value: 'light', label: t('settingsPanel.light') },
            { value: 'dark', label: t('settingsPanel.dark') },
          ]}
          value={value}
          onChange={choose}
        />
        <p className="sum">{t('settingsPanel.appliesImmediatelyToAllWindowsAndDefaultVeskBackgrounds')}</p>
        {error && <Notice wrong>{error}</Notice>}
      </section>
      <LanguageSettings active={active} disabled={busy} />
    </>
  )
}
