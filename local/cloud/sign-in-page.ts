import type { Account } from './accounts.ts'
import { html, STYLE } from './page.ts'

const NEWCOMERS = [
  { name: '김하늘', email: 'haneul@example.com' },
  { name: '박서윤', email: 'seoyun@example.com' },
]

/** The page that replaces Google's account chooser: all accounts of this cloud, and a field for a new one. */
export function signInPage(accounts: Pick<Account, 'name' | 'email'>[], query: URLSearchParams): string {
  const action = html(`/auth/v1/authorize?${query}`)
  const known = accounts.length ? accounts : NEWCOMERS
  return `<!doctype html>
<html lang="ko">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>오르바넬 로그인</title>
<style>${STYLE}</style>
<main>
  <h1>오르바넬 로그인</h1>
  <p>이 컴퓨터 안의 시험용 계정이에요.<br><span lang="en">Test accounts that live on this computer only.</span></p>
  ${known
    .map(
      ({ name, email }) => `<form method="post" action="${action}">
    <input type="hidden" name="name" value="${html(name)}">
    <button class="account" name="email" value="${html(email)}"><b>${html(name)}</b> ${html(email)}</button>
  </form>`,
    )
    .join('\n  ')}
  <form method="post" action="${action}" class="new">
    <label><span>이름 <span lang="en">Name</span></span><input name="name" autocomplete="off" maxlength="80"></label>
    <label><span>이메일 <span lang="en">E-mail</span></span><input name="email" type="email" autocomplete="off" required></label>
    <button class="go">새 계정으로 로그인 <span lang="en">Sign in as someone new</span></button>
  </form>
  <form method="post" action="${action}">
    <button class="cancel" name="cancel" value="1">취소 <span lang="en">Cancel</span></button>
  </form>
</main>
</html>
`
}
