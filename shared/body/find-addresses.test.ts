import { expect, it } from 'vitest'
import { findAddresses } from './find-addresses.ts'

/** The addresses in a line are between ‹ and ›. */
const marked = (line: string) => {
  let shown = line
  for (const { start, text } of findAddresses(line).reverse()) {
    shown = `${shown.slice(0, start)}‹${text}›${shown.slice(start + text.length)}`
  }
  return shown
}

it.each([
  '‹https://example.com/a›를 보기',
  '‹https://naver.com›을 열어 봐',
  '‹https://www.naver.com/›에서 검색',
  '‹https://naver.com›(네이버)에서',
  '공유기는 ‹http://192.168.0.1›로 접속',
  '‹http://localhost:3000›에서 확인',
  '주소는‹https://a.kr/b?c=d#e›입니다.',
  '“‹https://a.kr/b›”를 (‹https://a.kr/c›)에서만 본다',
  '[참고: ‹https://a.kr/b›]',
  '‹https://ko.wikipedia.org/wiki/서울›',
  '‹https://ko.wikipedia.org/wiki/수원시_(동음이의)›',
  '‹https://ko.wikipedia.org/wiki/종로3가› 근처',
  '‹https://namu.wiki/w/K리그› 순위',
  '‹https://search.naver.com/search.naver?query=LG전자› 검색',
  '‹https://a.kr/b›하고 ‹https://a.kr/c›',
  '‹https://example.com/2026년-계획/표.pdf›',
  '‹https://한글.com› ‹https://www.sk텔레콤.com/a› ‹https://서울.한국›을',
  '‹https://en.wikipedia.org/wiki/Seoul_(disambiguation)›, then ‹HTTPS://A.com/x,y›.',
  'See ‹https://a.com/b›! Or ‹https://a.com/c›?',
  '‹https://medium.com/@kim/a-b_c~d› ‹https://user@bitbucket.org/a.git›',
  '‹www.naver.com›에 있음, 사이트‹www.a.kr›',
  '‹naver.com›에서 찾기, ‹Naver.com/a›로',
  '예약: ‹booking.example.co.kr/room/3›, ‹abc.net.au›',
  '‹linear.app/team›에서, ‹web.dev› ‹my-cafe.shop›을 ‹amazon.es› or ‹korea.info›',
  '‹naver.me/xYz12›, ‹youtu.be/abc›로 공유',
  '메일:‹me.too+a@example.co.kr›로 보내기',
  '김철수‹kim@naver.com›',
  'README.md와 자료.zip, main.py, 로고.ai, run.sh, Safari.app, 메모.app',
  'I finished it.So we left.Then it.is over, join.us',
  'ASP.NET, Node.js, socket.io, java.io.File, com.example.app, org.example.dev, kr.co.example.shop, v1.2.3, 3.5km/h',
  '2026.3.9 10.30 a.m./p.m. etc.and so on',
  '1.app 수정 2.site visit 10.info',
  'ftp://b.com ftp://www.b.com me@c http:// https://',
])('%s', line => expect(marked(line.replace(/[‹›]/g, ''))).toBe(line))

it('completes an address', () => {
  const hrefs = findAddresses('http://a.com www.b.com c.com/d me@e.com').map(({ href }) => href)
  expect(hrefs).toEqual(['http://a.com', 'https://www.b.com', 'https://c.com/d', 'mailto:me@e.com'])
})
