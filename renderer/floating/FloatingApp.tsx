import { t } from '#shared/language/translate.ts'

/** One item, picture or timer that stays above other apps. */
export const FloatingApp = () => <h1 className="hide">{t('common.orvanel')}</h1>
