// The local cloud in its own process, so that it can be killed.
import { startCloud } from '#local/cloud/cloud.ts'
import { serve } from './process.ts'

const [folder = '', port = ''] = process.argv.slice(2)
const ports = [0, 1, 2].map(index => Number(port) && Number(port) + index)
// Devices keep running while it restarts, so its address and key stay the same.
const cloud = await startCloud({ folder, identity: { ports, publishableKey: 'sb_publishable_test' } })

const served = {
  setup: (email: string) => ({ ...cloud.config, token: cloud.accessToken(email) }),
  rows: (email: string) => cloud.rows(email, 'items'),
  fill: (email: string, rows: Parameters<typeof cloud.changeRows>[2]) =>
    cloud.changeRows(email, 'items', rows),
}
export type CloudProcess = typeof served

serve(served)
