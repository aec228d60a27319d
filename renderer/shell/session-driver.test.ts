import { expect, test } from 'vitest'
import { openMainWindow, session } from '#tests/support/main-window.ts'

const segment = (workspaceId: string | null) => ({
  startedAt: '',
  stoppedAt: null,
  workspaceId,
  workspaceName: workspaceId,
  source: 'selected' as const,
})
const ofGroup = session({ groupId: 'outside', workspaceId: null, segments: [segment(null)] })

async function started(selectedId: string) {
  const main = openMainWindow({
    'sessions:start': () => ({
      session: session(),
      results: [{ resourceId: 'a', ok: false, error: '없음' }],
    }),
    'sessions:startGroup': () => ({ session: ofGroup, results: [] }),
    'sessions:allocate': (_id: string, vesk: string) => ({ ...ofGroup, segments: [segment(vesk)] }),
  })
  await main.boot()
  main.store.set({ sessionNavigationOpen: true })
  main.navigator.replace({ selectedId })
  await main.sessions.start()
  return main
}

test("starting a vesk's session hides the sidebar, starting a group's doesn't", async () => {
  const desk = await started('desk')
  expect(desk.state()).toMatchObject({
    session: { id: 'session' },
    sessionNavigationOpen: false,
    sessionChanges: 1,
  })
  desk.sessions.onResourceOpened([
    { resourceId: 'a', ok: true },
    { resourceId: 'b', ok: true },
  ])
  expect(desk.state().openResults).toEqual([
    { resourceId: 'a', ok: true },
    { resourceId: 'b', ok: true },
  ])
  expect((await started('outside')).state().sessionNavigationOpen).toBe(true)
})

test('the start of a group session is allocated to the first vesk opened, if that belongs to the group', async () => {
  const member = await started('outside')
  await member.sessions.claimFirstPick('home')
  await member.sessions.claimFirstPick('shop')
  expect(member.state().session?.segments).toEqual([segment('home')])

  const stranger = await started('outside')
  await stranger.sessions.claimFirstPick('desk')
  await stranger.sessions.claimFirstPick('home')
  expect(stranger.state().session?.segments).toEqual([segment(null)])

  const failing = await started('outside')
  const allocate = failing.answers['sessions:allocate']!
  failing.answers['sessions:allocate'] = () => Promise.reject(new Error('저장하지 못했어요'))
  await failing.sessions.claimFirstPick('home')
  expect(failing.state().targetError).toBe('저장하지 못했어요')
  failing.answers['sessions:allocate'] = allocate
  await failing.sessions.claimFirstPick('shop')
  expect(failing.state()).toMatchObject({ targetError: null, session: { segments: [segment('shop')] } })
})

test('a refused start or end changes nothing; a discarded session can be restored', async () => {
  const { sessions, answers, state, checks } = await started('desk')
  await sessions.beginStop()
  answers['sessions:stop'] = () => Promise.reject(new Error('저장하지 못했어요'))
  await expect(sessions.stop('교정')).rejects.toThrow('저장하지')
  expect(state()).toMatchObject({ session: { id: 'session' }, mode: 'stopping' })

  const release = checks.onFlush('item', () => false)
  expect(await sessions.discard()).toBe(false)
  release()
  expect(await sessions.discard()).toBe(true)
  expect(state()).toMatchObject({ session: null, mode: 'running', openResults: [], binnedSession: 'session' })
  await sessions.start()
  answers['sessions:stop'] = () => null
  await sessions.stop('교정')
  expect(state()).toMatchObject({ session: null, binnedSession: null })

  answers['sessions:start'] = () => Promise.reject(new Error('이미 진행 중인 세션이 있습니다'))
  await expect(sessions.start()).rejects.toThrow('이미 진행')
  expect(state()).toMatchObject({ session: null, starting: false })
})

test('only a newer copy of the running session replaces it, not another session or a late answer', async () => {
  const { lists, answers, state } = await started('desk')
  answers['sessions:active'] = () => session({ workspaceName: '책상' })
  await lists.refreshActive()
  expect(state().session?.workspaceName).toBe('책상')
  answers['sessions:active'] = () => session({ id: 'other' })
  await lists.refreshActive()

  const late = Promise.withResolvers()
  answers['sessions:active'] = () => late.promise
  const first = lists.refreshActive()
  answers['sessions:active'] = () => session({ workspaceName: '큰 책상' })
  await lists.refreshActive()
  late.resolve(session({ workspaceName: '옛 책상' }))
  await first
  expect(state().session).toMatchObject({ id: 'session', workspaceName: '큰 책상' })
})

test('a session that ended elsewhere is removed, unless the answer is older than the session', async () => {
  const { lists, answers, state, sessions, store } = await started('desk')
  answers['sessions:active'] = () => session({ id: 'other' })
  await lists.refreshActive()
  expect(state().session?.id).toBe('session')
  await sessions.beginStop()
  answers['sessions:active'] = () => null
  await lists.refreshActive()
  expect(state()).toMatchObject({ session: null, mode: 'running' })

  const early = lists.refreshActive()
  store.set({ session: session() })
  await early
  expect(state().session?.id).toBe('session')
})
