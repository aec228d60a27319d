import { calls } from '#main/ipc/channel.ts'
import type { PlanService } from './plan-service.ts'

export const planChannels = ({ plans }: { plans: PlanService }) => ({
  plan: {
    rules: calls(plans, 'rules'),
    create: calls(plans, 'createRule'),
    update: calls(plans, 'updateRule'),
    delete: calls(plans, 'deleteRule'),
    today: calls(plans, 'today'),
  },
})
