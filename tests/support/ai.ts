import { onTestFinished, vi } from 'vitest'
import { startCloud } from '#local/cloud/cloud.ts'
import { buildAi } from '#main/ai/build.ts'
import { openTestItems } from '#main/items/testing.ts'
import { SqliteTaskStateRepo } from '#main/task-states/task-state-repository.ts'
import type { AccountStatus } from '#shared/records/account.ts'
import { tempFolder } from './temp-folder.ts'

export const ME = 'haneul@example.com'

/**
 * The AI services of one device with one vesk, on a real database and a local cloud; everything is stopped
 * after the test.
 */
export async function openTestAi() {
  const folder = tempFolder()
  const cloud = await startCloud({ folder: folder.path })
  const fetched = vi.spyOn(globalThis, 'fetch')
  onTestFinished(async () => {
    fetched.mockRestore()
    await cloud.stop()
    folder.remove()
  })

  const device = await openTestItems()
  const status: AccountStatus = {
    state: 'signed-in',
    phase: 'idle',
    user: { id: cloud.account(ME).id, email: ME },
    configured: true,
    deletionEnabled: true,
  }
  const token = cloud.accessToken(ME)
  const deps = {
    ...device,
    deviceId: 'here',
    states: new SqliteTaskStateRepo(device.db, () => true),
    account: () => ({ status: () => status, accessToken: async () => token }),
    origin: cloud.config.apiUrl,
  }
  return {
    ...device,
    ...buildAi(deps),
    deps,
    cloud,
    status,
    vesk: (await device.workspaces.create('봄호')).id,
    /** The bodies of all requests so far. */
    sent: () => fetched.mock.calls.flatMap(([, init]) => (init?.body ? JSON.parse(String(init.body)) : [])),
    charged: () => cloud.charges(ME).map(({ cost }) => cost),
    /** Starts a request, runs `change` while the server handles it, and answers the result of the request. */
    async meanwhile<Result>(path: string, request: () => Promise<Result>, change: () => unknown) {
      const arrived = cloud.faults.hold(path)
      const answer = request()
      const goOn = await arrived
      await change()
      goOn()
      return answer
    },
  }
}

export type TestAi = Awaited<ReturnType<typeof openTestAi>>
