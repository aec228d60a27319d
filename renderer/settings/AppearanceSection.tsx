import { useEffect, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Appearance } from '#shared/records/device-settings.ts'
import { Choice } from '../ui/Choice.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'
import { LanguageSettings } from './LanguageSettings.tsx'

interface AppearanceSectionProps {
  /** The settings are open. */
  active: boolean
  /** The account is changing. */
  busy: boolean
}

/** Light, dark or as the system has it, and the language. */
export function AppearanceSection({ active, busy }: AppearanceSectionProps) {
  const { appearance, error, choose } = useAppearance(active)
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
          value={appearance}
          onChange={choose}
        />
        <p className="sum">{t('settingsPanel.appliesImmediatelyToAllWindowsAndDefaultVeskBackgrounds')}</p>
        {error && <Notice wrong>{error}</Notice>}
      </section>
      <LanguageSettings active={active} disabled={busy} />
    </>
  )
}

function useAppearance(active: boolean) {
  const [appearance, setAppearance] = useState<Appearance | null>(null)
  const { error, write, fail } = useWrite()

  useEffect(() => {
    if (!active) return
    fail('')
    orvanel.appearance
      .get()
      .then(setAppearance, () => fail(t('settingsPanel.couldNotReadTheAppearanceSetting')))
  }, [active, fail])

  return {
    appearance,
    error,
    choose(choice: Appearance) {
      if (choice !== appearance) write(async () => setAppearance(await orvanel.appearance.set(choice)))
    },
  }
}
