import { t } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'

/** The sign-in button of an app that knows no back end yet, and says so. */
export const SignIn = () => (
  <>
    <button type="button" className="btn main google" disabled>
      <GoogleMark />
      {t('accountControl.continueWithGoogle')}
    </button>
    <Notice wrong>{t('accountControl.signInIsNotConfiguredInThisApp')}</Notice>
  </>
)

export const GoogleMark = () => (
  <span className="google-mark" aria-hidden="true">
    G
  </span>
)
