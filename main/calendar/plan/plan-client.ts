import type { PlanBlock, PlanRule, PlanRuleInput } from '#shared/records/calendar.ts'
import { failNotConnected } from '../ledger/calendar-client.ts'
import type { ProjectionSpec } from './projection-spec.ts'

/** A checked rule, titled with its vesk's name. */
export interface PlanRuleSpec extends PlanRuleInput {
  title: string
}

/** The weekly rules of the plan calendar, and its blocks of time. */
export interface PlanRuleClient {
  /** Answers the rule's id. A calendar server may answer something else. */
  createRule(spec: PlanRuleSpec): Promise<string>
  /** The same. The changed rule may have another id. */
  updateRule(ruleId: string, spec: PlanRuleSpec): Promise<string>
  deleteRule(ruleId: string): Promise<void>
  listRules(): Promise<PlanRule[]>
  listBlocks(start: string, end: string): Promise<PlanBlock[]>
}

/** The events of dated tasks and of timeboxes in the plan calendar. */
export interface ProjectionClient {
  createItemEvent(spec: ProjectionSpec): Promise<string>
  /** False when the event no longer exists. */
  updateItemEvent(eventId: string, spec: ProjectionSpec): Promise<boolean>
  /** An event that no longer exists counts as deleted. */
  deleteItemEvent(eventId: string): Promise<void>
  /** `key` is an item's id, or the `timeboxKey` of a timebox. */
  findItemEvent(key: string): Promise<string | null>
}

export interface PlanClient extends PlanRuleClient, ProjectionClient {}

/** The client without a grant: every call fails. */
export class UnconfiguredPlanClient implements PlanClient {
  createRule = failNotConnected
  updateRule = failNotConnected
  deleteRule = failNotConnected
  listRules = failNotConnected
  listBlocks = failNotConnected
  createItemEvent = failNotConnected
  updateItemEvent = failNotConnected
  deleteItemEvent = failNotConnected
  findItemEvent = failNotConnected
}

/** Lets the services keep one client object while the user connects and disconnects. */
export class SwitchablePlanClient implements PlanClient {
  private current: PlanClient

  constructor(current: PlanClient = new UnconfiguredPlanClient()) {
    this.current = current
  }

  set(client: PlanClient): void {
    this.current = client
  }

  createRule(spec: PlanRuleSpec) {
    return this.current.createRule(spec)
  }

  updateRule(ruleId: string, spec: PlanRuleSpec) {
    return this.current.updateRule(ruleId, spec)
  }

  deleteRule(ruleId: string) {
    return this.current.deleteRule(ruleId)
  }

  listRules() {
    return this.current.listRules()
  }

  listBlocks(start: string, end: string) {
    return this.current.listBlocks(start, end)
  }

  createItemEvent(spec: ProjectionSpec) {
    return this.current.createItemEvent(spec)
  }

  updateItemEvent(eventId: string, spec: ProjectionSpec) {
    return this.current.updateItemEvent(eventId, spec)
  }

  deleteItemEvent(eventId: string) {
    return this.current.deleteItemEvent(eventId)
  }

  findItemEvent(key: string) {
    return this.current.findItemEvent(key)
  }
}
