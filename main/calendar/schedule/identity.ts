import { refusal } from '#shared/language/refusal.ts'
import { fieldsOf, isText } from '#shared/records/reading.ts'
import { type Fetch, USERINFO_URL, withTimeout } from '../google/addresses.ts'
import { ACCOUNT_SCOPES, grantedScopes, type TokenResponse } from '../google/oauth.ts'

export interface GoogleIdentity {
  /** Google's permanent id of the account; its address may change. */
  subject: string
  email: string
}

/** Checks that a new grant has all scopes of an additional account, and asks Google which account it belongs to. */
export async function additionalIdentity(tokens: TokenResponse, fetch: Fetch): Promise<GoogleIdentity> {
  const granted = grantedScopes(tokens) ?? []
  // Google's answer has another name for the scope `email`.
  const complete = ACCOUNT_SCOPES.every(scope => scope === 'email' || granted.includes(scope))
  const lasts = Number.isFinite(tokens.expires_in) && tokens.expires_in > 0
  if (!tokens.refresh_token || !tokens.access_token || !lasts || !complete) {
    throw refusal('allowBothGoogleAccountVerificationAndPermissionToRead')
  }

  const headers = { authorization: `Bearer ${tokens.access_token}` }
  const response = await fetch(USERINFO_URL, { headers, signal: withTimeout() })
  if (!response.ok) throw refusal('couldNotVerifyTheGoogleAccount')
  const { sub, email, email_verified } = fieldsOf(await response.json().catch(() => null))
  const hasSubject = isText(sub) && sub !== '' && sub.length <= 255
  const hasAddress = isText(email) && email.includes('@') && email.length <= 320
  if (!hasSubject || !hasAddress || email_verified !== true) {
    throw refusal('noVerifiedGoogleAccountInformationIsAvailable')
  }
  return { subject: sub, email: email.toLowerCase() }
}
