import { refusal } from '#shared/language/refusal.ts'
import type { PlanBlock, PlanRule, PlanRuleInput } from '#shared/records/calendar.ts'

/** Weekly plans of the vesks, and what the plan calendar holds for today. */
export interface Plans {
  rules(): Promise<PlanRule[]>
  createRule(input: PlanRuleInput): Promise<string>
  updateRule(ruleId: string, input: PlanRuleInput): Promise<void>
  deleteRule(ruleId: string): Promise<void>
  today(): Promise<PlanBlock[]>
}

const refuse = async () => {
  throw refusal('googleCalendarIsNotConnectedYet')
}

/** Plans live in Google Calendar: without a connection there is nowhere to read or keep them. */
export const unconnectedPlans: Plans = {
  rules: refuse,
  createRule: refuse,
  updateRule: refuse,
  deleteRule: refuse,
  today: refuse,
}
