import { afterEach, expect, test, vi } from 'vitest'
import type { PlanBlock } from '#shared/records/calendar.ts'
import { openMainWindow, session, settle, signedIn } from '#tests/support/main-window.ts'

afterEach(() => vi.useRealTimers())

const block = (workspaceId: string | null, from: string, to: string): PlanBlock => ({
  eventId: `${workspaceId}-${from}`,
  workspaceId,
  itemId: null,
  title: 'plan',
  start: new Date(`2026-03-12T${from}:00`).toISOString(),
  end: new Date(`2026-03-12T${to}:00`).toISOString(),
})

test('while signed out, the entry screen is shown and no data is read', async () => {
  const { boot, state, asked } = openMainWindow({
    'account:status': () => ({ ...signedIn, state: 'signed-out', user: null }),
  })
  await boot()
  expect(state()).toMatchObject({ loaded: true, dataReady: false })
  expect(asked).toEqual(['account:status'])
})

test('a failed first read shows its error and can be retried', async () => {
  const { boot, state, route, answers } = openMainWindow()
  const list = answers['workspaces:list']!
  answers['workspaces:list'] = () => {
    throw new Error('디스크를 읽지 못했어요')
  }
  await boot()
  expect(state()).toMatchObject({ loaded: false, bootError: '디스크를 읽지 못했어요' })

  answers['workspaces:list'] = list
  await boot()
  expect(state()).toMatchObject({ loaded: true, bootError: null })
  expect(route().selectedId).toBe('desk')
})

test('a window that opens during a leave starts once the leave is over', async () => {
  const { boot, state, answers, push } = openMainWindow()
  const { 'workspaces:list': list } = answers
  answers['workspaces:list'] = () => {
    throw new Error('계정 전환 중입니다')
  }
  await boot()
  expect(state().bootError).toBe('계정 전환 중입니다')
  answers['workspaces:list'] = list!
  push('account:onChanged', signedIn)
  await settle()
  expect(state()).toMatchObject({ loaded: true, bootError: null })
})

test('failures after the first lists are read do not stop the start', async () => {
  const fail = () => Promise.reject(new Error('offline'))
  const names = [
    'calendar:status',
    'sync:status',
    'conflicts:list',
    'sessions:elsewhere',
    'updates:status',
    'plan:today',
  ]
  using logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { boot, state } = openMainWindow(Object.fromEntries(names.map(name => [name, fail])))
  await boot()
  await settle()
  expect(state()).toMatchObject({ loaded: true, bootError: null })
  expect(state().calendarError).toContain('Google Calendar')
  expect(logged).toHaveBeenCalledTimes(3)
})

test('a session left open by the last launch opens the recovery prompt, unless an update interrupted it', async () => {
  const running = session({ groupId: 'outside', workspaceId: null, segments: [] })
  const { boot, state, route, answers } = openMainWindow({
    'sessions:active': () => running,
    // A failed read must not hide the prompt.
    'activity:isRecovering': () => Promise.reject(new Error('unreadable')),
  })
  await boot()
  expect([state().mode, route().selectedId]).toEqual(['recover', 'outside'])

  answers['updates:status'] = () => ({ status: 'idle', version: '1', resumedSessionId: running.id })
  await boot()
  expect(state().mode).toBe('running')
})

test('a session that ends while the window starts is not shown', async () => {
  const update = Promise.withResolvers()
  const { boot, state, answers } = openMainWindow({
    'sessions:active': () => session(),
    'updates:status': () => update.promise,
  })
  const booted = boot()
  await settle()
  answers['sessions:active'] = () => null
  update.resolve(null)
  await booted
  await settle()
  expect(state().session).toBeNull()
})

test('the window opens the vesk that is planned for now, unless the user has already navigated', async () => {
  vi.useFakeTimers({ now: new Date('2026-03-12T09:00:00'), toFake: ['Date'] })
  const blocks = [
    block(null, '08:00', '12:00'),
    block('home', '08:00', '09:00'),
    block('shop', '09:00', '10:00'),
  ]
  const { boot, route } = openMainWindow({ 'plan:today': () => blocks })
  await boot()
  expect(route().selectedId).toBe('shop')

  const plan = Promise.withResolvers<PlanBlock[]>()
  const other = openMainWindow({ 'plan:today': () => plan.promise })
  const booted = other.boot()
  await settle()
  other.store.set({ userPicked: true })
  plan.resolve(blocks)
  await booted
  expect(other.route().selectedId).toBe('desk')
})

test("today's plan stays after a failed read, and is read again on the next day", async () => {
  vi.useFakeTimers({ now: new Date('2026-03-12T23:58:30'), toFake: ['Date'] })
  const blocks = [block('home', '09:00', '10:00')]
  const { boot, state, lists, follower, answers, count } = openMainWindow({ 'plan:today': () => blocks })
  await boot()
  expect(state()).toMatchObject({ planBlocks: blocks, planDay: '2026-03-12' })

  answers['plan:today'] = () => {
    throw new Error('offline')
  }
  await lists.refreshPlan()
  expect(state()).toMatchObject({ planBlocks: blocks, planDay: '2026-03-12' })

  count('plan:today')
  vi.setSystemTime(new Date('2026-03-12T23:59:30'))
  follower.tick()
  expect(count('plan:today')).toBe(0)
  vi.setSystemTime(new Date('2026-03-13T00:00:30'))
  follower.tick()
  expect(count('plan:today')).toBe(1)
  await settle()
  expect(state().planDay).toBe('2026-03-12')
})
