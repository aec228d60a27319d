export const SCOPES = [
  'calendar.app.created',
  'calendar.calendarlist.readonly',
  'calendar.events',
  'openid',
  'email',
] as const

export type Scope = (typeof SCOPES)[number]

/** Only these can be unticked on the consent page. */
export const isCalendarScope = (scope: Scope) => scope.startsWith('calendar.')

/** A scope as Google names it in a token answer. */
export function fullScope(scope: Scope): string {
  if (scope === 'openid') return scope
  return `https://www.googleapis.com/auth/${scope === 'email' ? 'userinfo.email' : scope}`
}
