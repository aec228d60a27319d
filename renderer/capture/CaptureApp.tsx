import { t } from '#shared/language/translate.ts'

/** The small panel that takes a thought without leaving other work. */
export const CaptureApp = () => <h1 className="hide">{t('common.orvanel')}</h1>
