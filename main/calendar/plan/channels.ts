import { calls } from '#main/ipc/channel.ts'
import type { Plans } from './plans.ts'

export const planChannels = ({ plans }: { plans: Plans }) => ({
  plan: {
    rules: calls(plans, 'rules'),
    create: calls(plans, 'createRule'),
    update: calls(plans, 'updateRule'),
    delete: calls(plans, 'deleteRule'),
    today: calls(plans, 'today'),
  },
})
