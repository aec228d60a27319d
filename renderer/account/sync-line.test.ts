import { expect, test } from 'vitest'
import { NO_SYNC, type SyncStatus } from '#shared/records/device-sync.ts'
import { syncLine } from './sync-line.ts'

const NOW = new Date(2026, 2, 14, 15, 0)
const at = (...time: [number, number, number, number, number]) => new Date(...time).toISOString()

test.each<[string, Partial<SyncStatus> | null, string]>([
  ['before anything is known', null, '이 계정의 자료는 이 기기에만 저장됩니다'],
  ['without a sync service', { configured: false }, '이 계정의 자료는 이 기기에만 저장됩니다'],
  ['a failure, though offline', { lastError: '409', pendingUploads: 3 }, '동기화 실패'],
  ['offline with changes', { pendingUploads: 3 }, '오프라인 · 전송 대기 3'],
  ['offline with none', {}, '동기화 연결 중…'],
  ['connected for the first time', { connected: true }, '동기화 연결됨'],
  ['today', { connected: true, lastSyncedAt: at(2026, 2, 14, 9, 5) }, '동기화됨 · 마지막 09:05'],
  ['yesterday', { connected: true, lastSyncedAt: at(2026, 2, 13, 9, 5) }, '동기화됨 · 마지막 3월 13일 09:05'],
])('the line about syncing: %s', (_, status, line) => {
  expect(syncLine(status && { ...NO_SYNC, configured: true, ...status }, NOW)).toBe(line)
})
