// The local cloud as a process of its own, so that it can be killed.
import { startCloud } from '#local/cloud/cloud.ts'
import { serve } from './process.ts'

const [folder = '', port = ''] = process.argv.slice(2)
const cloud = await startCloud({ folder, port: Number(port || 0) })

const served = {
  setup: (email: string) => ({ ...cloud.config, token: cloud.accessToken(email) }),
  rows: (email: string) => cloud.rows(email, 'items'),
  fill: (email: string, rows: Parameters<typeof cloud.changeRows>[2]) =>
    cloud.changeRows(email, 'items', rows),
}
export type CloudProcess = typeof served

serve(served)
