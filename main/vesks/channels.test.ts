import { expect, test, vi } from 'vitest'
import { type VeskChannelDeps, veskChannels } from './channels.ts'

test('if sessions can’t take the new name of a vesk, the log says so, and their events wait', async () => {
  using logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  const failure = new Error('database is locked')
  const sweepEdits = vi.fn()
  const { workspaces } = veskChannels({
    sessionNames: { sweep: () => Promise.reject(failure) },
    sync: { sweepEdits },
  } as unknown as VeskChannelDeps)
  await workspaces.rename.afterwards?.({} as never)
  expect(logged.mock.lastCall).toEqual(['[orvanel] 세션 이름을 따라가지 못했습니다:', failure])
  expect(sweepEdits).not.toHaveBeenCalled()
})
