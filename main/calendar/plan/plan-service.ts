import type { Clock } from '#main/clock.ts'
import { addDays, dateKey, toDate } from '#shared/dates/date-key.ts'
import { refusal } from '#shared/language/refusal.ts'
import type { PlanBlock, PlanRule, PlanRuleInput } from '#shared/records/calendar.ts'
import type { Workspace } from '#shared/records/workspace.ts'
import { checkedId } from '../google/paths.ts'
import type { PlanRuleClient, PlanRuleSpec } from './plan-client.ts'

/** How long one list of the rules serves every vesk that is opened. */
const LIST_MS = 60_000

const TIME_RE = /^([01]\d|2[0-3]):[0-5]\d$/

type Vesk = Pick<Workspace, 'id' | 'name'>

export interface PlanServiceDeps {
  /** The live vesks. */
  workspaces: { get(id: string): Promise<Vesk | null>; list(): Promise<Vesk[]> }
  client: PlanRuleClient
  clock: Clock
}

/** Weekly plans of the vesks, and what the plan calendar holds for today. */
export class PlanService {
  private readonly deps: PlanServiceDeps
  private listed: { at: number; rules: Promise<PlanRule[]> } | null = null

  constructor(deps: PlanServiceDeps) {
    this.deps = deps
  }

  async rules(): Promise<PlanRule[]> {
    const rules = await this.list()
    const vesks = await this.deps.workspaces.list()
    return rules.map(rule => ({ ...rule, workspaceId: resolve(vesks, rule.workspaceId, rule.title) }))
  }

  /** Answers the vesk's equal rule when there is one, so that adding again after a lost answer doesn't double it. */
  async createRule(input: PlanRuleInput): Promise<string> {
    const spec = await this.toSpec(input)
    this.listed = null
    const existing = (await this.rules()).find(rule => sameRule(rule, spec))
    return existing?.id ?? this.change(client => client.createRule(spec))
  }

  async updateRule(ruleId: string, input: PlanRuleInput): Promise<void> {
    const spec = await this.toSpec(input)
    await this.change(client => client.updateRule(checkedId(ruleId), spec))
  }

  async deleteRule(ruleId: string): Promise<void> {
    await this.change(client => client.deleteRule(checkedId(ruleId)))
  }

  async today(): Promise<PlanBlock[]> {
    const { client, clock, workspaces } = this.deps
    const day = dateKey(clock.now())
    const blocks = await client.listBlocks(toDate(day).toISOString(), toDate(addDays(day, 1)).toISOString())
    const vesks = await workspaces.list()
    return blocks
      .map(block => ({
        ...block,
        // A task that happens to be named like a vesk doesn't belong to it.
        workspaceId: resolve(vesks, block.workspaceId, block.itemId === null ? block.title : null),
      }))
      .sort((a, b) => Date.parse(a.start) - Date.parse(b.start))
  }

  private list(): Promise<PlanRule[]> {
    const now = this.deps.clock.now().getTime()
    if (this.listed && Math.abs(now - this.listed.at) < LIST_MS) return this.listed.rules
    const listed = { at: now, rules: this.deps.client.listRules() }
    this.listed = listed
    // The next vesk tries again.
    listed.rules.catch(() => {
      if (this.listed === listed) this.listed = null
    })
    return listed.rules
  }

  /** Also after a failure the rules are read again: only the answer may have been lost. */
  private async change<Result>(write: (client: PlanRuleClient) => Promise<Result>): Promise<Result> {
    try {
      return await write(this.deps.client)
    } finally {
      this.listed = null
    }
  }

  private async toSpec(input: PlanRuleInput): Promise<PlanRuleSpec> {
    return toRuleSpec(await this.deps.workspaces.get(input.workspaceId), input)
  }
}

/** Checks a rule and names it after its vesk. An end before the start means a rule over midnight. */
export function toRuleSpec(vesk: Vesk | null, input: PlanRuleInput): PlanRuleSpec {
  if (!vesk) throw refusal('couldNotFindTheVesk')
  const weekdays = [...new Set(input.weekdays)].sort((a, b) => a - b)
  if (weekdays.length === 0) throw refusal('chooseAtLeastOneWeekday')
  if (weekdays.some(day => !Number.isInteger(day) || day < 0 || day > 6)) throw refusal('theWeekdayIsInvalid')
  const { startTime, endTime } = input
  if (!TIME_RE.test(startTime) || !TIME_RE.test(endTime)) throw refusal('useHHMmForTheTime')
  if (startTime === endTime) throw refusal('theStartAndEndTimesAreTheSame')
  return { title: vesk.name, workspaceId: vesk.id, weekdays, startTime, endTime }
}

/** Both list their weekdays in ascending order. */
const sameRule = (rule: PlanRule, spec: PlanRuleSpec): boolean =>
  rule.workspaceId === spec.workspaceId &&
  rule.weekdays.join() === spec.weekdays.join() &&
  rule.startTime === spec.startTime &&
  rule.endTime === spec.endTime

/** The vesk that an event names by its id, else by its title, as one made by hand in Google Calendar does. */
export function resolve(vesks: Vesk[], workspaceId: string | null, title: string | null): string | null {
  const vesk = vesks.find(({ id }) => id === workspaceId) ?? vesks.find(({ name }) => name === title?.trim())
  return vesk?.id ?? null
}
