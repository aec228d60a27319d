import { expect, test } from 'vitest'
import {
  activityContent,
  activityRange,
  activitySettings,
  activityUrl,
  DEFAULT_SETTINGS,
  excludedApp,
  excludedSite,
} from './activity-input.ts'

const settings = (change: object) => activitySettings({ ...DEFAULT_SETTINGS, ...change })

test('settings are stored in a normalised form for comparing', () => {
  const given = {
    enabled: true,
    paused: false,
    excludedApps: [' Notes ', 'notes', '', '메모, 사진'],
    excludedSites: ['Example.COM', '예시.한국', 'www.example.com, www.naver.com', 'www.kr'],
    contentApps: ['com.apple.TextEdit'],
    contentOrigins: ['HTTPS://Example.com:443', 'http://localhost:3000/'],
    extra: 1,
  }
  const read = {
    enabled: true,
    paused: false,
    excludedApps: ['notes', '메모, 사진'],
    excludedSites: ['example.com', 'xn--vv4b11d.xn--3e0b707e', 'naver.com', 'www.kr'],
    contentApps: ['com.apple.textedit'],
    contentOrigins: ['https://example.com', 'http://localhost:3000'],
  }
  expect(activitySettings(given)).toEqual(read)
  expect(activitySettings(read)).toEqual(read)
  const { contentApps: _, contentOrigins: __, ...older } = DEFAULT_SETTINGS
  expect(activitySettings(older)).toEqual(DEFAULT_SETTINGS)
})

const hostOnly = '제외 사이트에는 주소의 호스트만 입력하세요'
const originOnly = '본문 허용 사이트에는 프로토콜과 호스트만 입력하세요'
const tooMany = '제외 목록은 100개 이내로 입력하세요'
test.each<[object, string]>([
  [{ enabled: 1 }, '활동 기록 설정을 확인하세요'],
  [{ excludedApps: Array(101).fill('notes') }, tooMany],
  [{ excludedSites: Array(51).fill('a.com, b.com') }, tooMany],
  [{ excludedApps: ['a\nb'] }, tooMany],
  [{ excludedApps: null }, tooMany],
  [{ excludedSites: ['.example.com'] }, hostOnly],
  [{ excludedSites: ['example.com/path'] }, hostOnly],
  [{ excludedSites: ['xn--a'] }, hostOnly],
  [{ contentApps: ['com.example.editor'] }, '현재 본문 수집을 지원하는 앱은 TextEdit입니다'],
  [{ contentOrigins: ['example.com'] }, '본문 허용 사이트는 https://example.com처럼 입력하세요'],
  [{ contentOrigins: ['https://example.com/path'] }, originOnly],
  [{ contentOrigins: ['https://me@example.com'] }, originOnly],
  [{ contentOrigins: ['ftp://example.com'] }, originOnly],
])('settings with %o are refused', (change, message) => {
  expect(() => settings(change)).toThrow(message)
})

test('a capture is cut to its limit, and stored only if it has text', () => {
  const capture = { status: 'captured', body: '가'.repeat(5461), selection: 'a', truncated: true }
  const nothing = { status: 'unavailable', body: '', selection: '', truncated: false }
  expect(activityContent({ ...capture, extra: 1 })).toEqual(capture)
  expect(activityContent({ ...capture, selection: 'ab' })).toEqual(nothing)
  expect(activityContent({ ...capture, status: 'permission' })).toEqual(nothing)
  expect(activityContent(undefined)).toEqual(nothing)
})

test.each<[unknown, string | null]>([
  ['https://Example.com', 'https://example.com/'],
  ['file:///Users/me/a b.txt', 'file:///Users/me/a%20b.txt'],
  ['file://server/a.txt', null],
  ['https://example.com/?token=1', null],
  ['https://example.com/?', null],
  ['https://example.com/#part', null],
  ['https://me:secret@example.com/', null],
  ['javascript:alert(1)', null],
  [`https://example.com/${'a'.repeat(4096)}`, null],
  [7, null],
])('the address %s is kept as %s', (raw, kept) => {
  expect(activityUrl(raw)).toBe(kept)
})

test('an excluded site includes its subdomains, and a single name every host with that part', () => {
  const hosts = ['example.com', 'mail.example.com', 'notexample.com', 'example']
  expect(hosts.map(host => excludedSite(host, ['example.com']))).toEqual([true, true, false, false])
  expect(hosts.map(host => excludedSite(host, ['example']))).toEqual([true, true, false, true])
})

test('an excluded app may be named in part, or by the English name in its id', () => {
  const apps = [
    { appId: 'com.google.Chrome', appName: 'Google Chrome' },
    { appId: 'com.apple.TextEdit', appName: '텍스트 편집기' },
    { appId: 'winword.exe', appName: 'Microsoft Word' },
    { appId: '★', appName: '★' },
  ]
  const excluded = (...entries: string[]) =>
    apps.filter(app => excludedApp(app, entries)).map(({ appName }) => appName)
  expect(excluded('chrome', 'word')).toEqual(['Google Chrome', 'Microsoft Word'])
  expect(excluded('textedit', '★')).toEqual(['텍스트 편집기', '★'])
  // Pasted from the Finder, its letters may be decomposed.
  for (const form of ['NFC', 'NFD'])
    expect(excluded('텍스트 편집기'.normalize(form))).toEqual(['텍스트 편집기'])
  expect(excluded('edit', 'rome', '텍스', '☆')).toEqual([])
})

test('a range needs a start and a later end', () => {
  expect(activityRange({ from: 0, to: 1, extra: 1 })).toEqual({ from: 0, to: 1 })
  for (const range of [
    null,
    { from: 1, to: 1 },
    { from: -1, to: 1 },
    { from: 0, to: 1.5 },
    { from: 0, to: 9e15 },
  ]) {
    expect(() => activityRange(range)).toThrow('조회할 기간을 확인하세요')
  }
})
