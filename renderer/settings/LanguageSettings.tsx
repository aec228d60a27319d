import { useId } from 'react'
import { languageOptions, type UiLanguage, uiLocale } from '#shared/language/locale.ts'
import { t, translate } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'
import { useDeviceSetting } from './use-device-setting.ts'

/** Chooses this device's language, in the settings and on the entry screen. It takes effect at the next launch. */
export function LanguageSettings({
  active = true,
  disabled = false,
}: {
  active?: boolean
  disabled?: boolean
}) {
  const unreadable = t('languageSettings.couldNotReadTheLanguageSetting')
  const { value: language, busy, error, choose } = useDeviceSetting(orvanel.language, active, unreadable)
  const id = useId()
  return (
    <section className="set-part">
      <label className="label" htmlFor={id}>
        {t('languageSettings.language')}
      </label>
      <select
        id={id}
        className="pick"
        value={language ?? ''}
        disabled={disabled || busy || !language}
        onChange={event => choose(event.target.value as UiLanguage)}
      >
        {language ? (
          languageOptions.map(({ value, label }) => (
            <option key={value} value={value}>
              {label}
            </option>
          ))
        ) : (
          <option value="">…</option>
        )}
      </select>
      {/* In the chosen language, since the user may not understand the current one. */}
      <p className="sum">{translate(language ?? uiLocale(), 'languageSettings.restart')}</p>
      {error && <Notice wrong>{error}</Notice>}
    </section>
  )
}
