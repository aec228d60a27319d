import { expect, test } from 'vitest'
import { openTestCalendar } from '#tests/support/device-calendar.ts'
import type { ProbeStep } from '../connection.ts'

const failed = (steps: ProbeStep[]) => steps.filter(({ ok }) => !ok)

test('without a grant there is one step and no request', async () => {
  const { manager, sent } = await openTestCalendar({ connected: false })
  const detail = 'Google Calendar가 연결되지 않았습니다'
  expect(await manager.probe()).toEqual([{ step: '연결 확인', ok: false, detail }])
  await expect(manager.dedupe()).rejects.toThrow(detail)
  expect(sent()).toEqual([])
})

test.each([
  { events: false, pages: {}, steps: 41 },
  { events: true, pages: {}, steps: 56 },
  { events: true, pages: { size: 2, emptyFirst: true }, steps: 56 },
])('every step passes and no event is left: %j', async ({ events, pages, steps: count }) => {
  const { manager, google, ledgerEvents, planEvents } = await openTestCalendar()
  if (events) await manager.connectEvents()
  google.pages = pages
  const steps = await manager.probe()
  expect(failed(steps)).toEqual([])
  expect([steps.length, ledgerEvents(), planEvents()]).toEqual([count, [], []])
})

test('a failed step ends only its group, and test series are still deleted', async () => {
  const { manager, google, planEvents } = await openTestCalendar()
  await manager.connectEvents()
  google.faults.refuse(/^PATCH/, 200, { status: 'confirmed' })
  google.faults.refuse(/^DELETE .*_20260316/, 500, { error: { message: 'Backend Error' } })
  const steps = await manager.probe()
  expect(failed(steps).map(({ step, detail }) => [step, detail])).toEqual([
    ['제목만 고쳐 쓰기', '제목 오르바넬 연결 시험'],
    ['반복 시험 · 개별 취소', 'Backend Error'],
    ['반복 전체 변경·이동 및 취소 예외 보존', 'Backend Error'],
  ])
  expect([steps.at(-1), planEvents()]).toEqual([{ step: '반복 시험 일정 정리', ok: true }, []])
})
