import { html, STYLE } from '../cloud/page.ts'
import type { Person } from './calendars.ts'
import type { Scope } from './scopes.ts'

const PERMISSIONS: Partial<Record<Scope, [korean: string, english: string]>> = {
  'calendar.app.created': [
    '보조 캘린더를 만들고 그 일정을 관리',
    'Make secondary calendars and manage their events',
  ],
  'calendar.calendarlist.readonly': ['구독 중인 캘린더 목록 보기', 'See the list of your calendars'],
  'calendar.events': ['모든 캘린더의 일정 보기 및 수정', 'View and edit events on all your calendars'],
}

/** The page that replaces Google's consent page: the accounts, and the requested permissions. */
export function consentPage(people: Person[], scopes: Scope[], query: URLSearchParams): string {
  const chosen = people.find(person => person.email === query.get('login_hint')) ?? people[0]
  const accounts = people.map(person =>
    choice('radio', 'email', person.email, person === chosen, [person.name, person.email]),
  )
  const permissions = scopes.flatMap(scope =>
    PERMISSIONS[scope] ? choice('checkbox', 'scope', scope, true, PERMISSIONS[scope]) : [],
  )
  return `<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>캘린더 연결</title>
<style>${STYLE}
  fieldset { margin: 0 0 16px; padding: 0; border: 0; }
  legend { padding: 0 0 4px; font-weight: 600; }
  label { grid-template-columns: auto 1fr; gap: 0 10px; align-items: center; padding: 8px 0; font-size: 14px;
    border-top: 1px solid var(--rule); cursor: pointer; }
  label input { grid-row: span 2; margin: 0; accent-color: var(--pen); }
  .go { width: 100%; }
</style>
<main>
  <h1>오르바넬에 캘린더 연결</h1>
  <p>Google 대신 이 컴퓨터 안의 시험용 캘린더에 연결해요.<br>
    <span lang="en">In place of Google: test calendars on this computer only.</span></p>
  <form method="post" action="${html(`?${query}`)}">
    <fieldset><legend>계정 <span lang="en">Account</span></legend>${accounts.join('')}</fieldset>
    <fieldset><legend>권한 <span lang="en">Permissions</span></legend>${permissions.join('')}</fieldset>
    <button class="go">허용 <span lang="en">Allow</span></button>
    <button class="cancel" name="cancel" value="1">취소 <span lang="en">Cancel</span></button>
  </form>
</main>
</html>
`
}

function choice(
  type: string,
  name: string,
  value: string,
  checked: boolean,
  [title, note]: [string, string],
) {
  return `<label><input type="${type}" name="${name}" value="${html(value)}"${checked ? ' checked' : ''}>
    <span>${html(title)}</span><span lang="en">${html(note)}</span></label>`
}
