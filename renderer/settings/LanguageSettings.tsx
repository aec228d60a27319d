import { useEffect, useId, useState } from 'react'
import { languageOptions, type UiLanguage, uiLocale } from '#shared/language/locale.ts'
import { t, translate } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'

/** The choice of this device's language, in the settings and before the sign-in; it holds from the next launch. */
export function LanguageSettings({
  active = true,
  disabled = false,
}: {
  active?: boolean
  disabled?: boolean
}) {
  const { language, busy, error, choose } = useStoredLanguage(active)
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
      {/* In the language just chosen: its reader may not know the one the window still speaks. */}
      <p className="sum">{translate(language ?? uiLocale(), 'languageSettings.restart')}</p>
      {error && <Notice wrong>{error}</Notice>}
    </section>
  )
}

function useStoredLanguage(active: boolean) {
  const [language, setLanguage] = useState<UiLanguage>()
  const { busy, error, write, fail } = useWrite()

  useEffect(() => {
    if (!active) return
    fail('')
    orvanel.language.get().then(setLanguage, () => fail(t('languageSettings.couldNotReadTheLanguageSetting')))
  }, [active, fail])

  function choose(choice: UiLanguage) {
    if (choice !== language) write(async () => setLanguage(await orvanel.language.set(choice)))
  }
  return { language, busy, error, choose }
}
