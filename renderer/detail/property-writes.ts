import type { Item, TaskPriority } from '#shared/records/item.ts'
import type { StateRef } from '#shared/records/task-state.ts'
import { dateKeyIn, daysUntil } from '../view/days.ts'
import { statusSeen } from '../view/vocabulary.ts'
import type { OpenItem, ScheduleTexts } from './open-item.ts'
import { SeenValue } from './seen-value.ts'

type Calls = Pick<
  typeof orvanel.items,
  | 'toggle'
  | 'setStatus'
  | 'setPriority'
  | 'assign'
  | 'setSection'
  | 'setDeadline'
  | 'setHorizon'
  | 'setDue'
  | 'setTime'
  | 'setRecur'
  | 'setKind'
>

/** Changes the properties of an open item, each in its turn, against what the user last saw of it. */
export class PropertyWrites {
  readonly #detail: OpenItem
  readonly #items: Calls
  readonly #status = new SeenValue<ReturnType<typeof statusSeen>>()
  readonly #priority = new SeenValue<TaskPriority | null>()
  readonly #section = new SeenValue<Pick<Item, 'workspaceId' | 'sectionId'>>()
  readonly #deadline = new SeenValue<string | null>()
  #toggling = false

  constructor(detail: OpenItem, items: Calls) {
    this.#detail = detail
    this.#items = items
  }

  /** The item as it is displayed, at every display. */
  show(item: Item): void {
    this.#status.show(statusSeen(item))
    this.#priority.show(item.priority)
    this.#section.show(sectionSeen(item))
    this.#deadline.show(item.deadlineDate)
  }

  /** Finishes a task or reopens it. Clicks made meanwhile were meant for what the box showed before. */
  async toggle(): Promise<void> {
    if (this.#toggling) return
    this.#toggling = true
    // A tick that is left from yesterday is not for today's round.
    if (this.#detail.outdated && this.#detail.state.get().item?.recur) await this.#detail.reload()
    else await this.#write(id => this.#items.toggle(id))
    this.#toggling = false
  }

  setStatus(to: StateRef): Promise<boolean> {
    return this.#write(async id => {
      const item = await this.#items.setStatus(id, { to, seen: this.#status.seen })
      this.#status.wrote(statusSeen(item))
    })
  }

  setPriority(priority: TaskPriority | null): Promise<boolean> {
    return this.#write(async id => {
      const item = await this.#items.setPriority(id, priority, this.#priority.seen)
      this.#priority.wrote(item.priority)
    })
  }

  setSection(sectionId: string | null): Promise<boolean> {
    return this.#write(async id => {
      const item = await this.#items.setSection(id, { sectionId, seen: this.#section.seen })
      this.#section.wrote(sectionSeen(item))
    })
  }

  setDeadline(date: string | null): Promise<boolean> {
    return this.#write(async id => {
      const item = await this.#items.setDeadline(id, date, this.#deadline.seen)
      this.#deadline.wrote(item.deadlineDate)
    })
  }

  assign(workspaceId: string | null): Promise<boolean> {
    return this.#write(id => this.#items.assign(id, workspaceId))
  }

  setHorizon(horizon: string | null): Promise<boolean> {
    return this.#write(id => this.#items.setHorizon(id, horizon))
  }

  setDue(date: string | null): Promise<boolean> {
    return this.#write(id => this.#items.setDue(id, date))
  }

  /** Sets one end of the time; the other stays as it is by then. */
  setTime(end: Partial<Pick<Item, 'startTime' | 'endTime'>>): Promise<boolean> {
    return this.#write((id, item) => {
      const { startTime, endTime } = { ...item, ...end }
      return this.#items.setTime(id, startTime, endTime)
    })
  }

  setKind(kind: Item['kind']): Promise<boolean> {
    return this.#write(id => this.#items.setKind(id, kind))
  }

  /** Takes the typed number of days from today as the date; what is no whole number is left for the user to mend. */
  async applyDays(): Promise<void> {
    const { inputs, derived } = this.#detail.state.get()
    const typed = inputs.days.trim()
    const days = Number(typed)
    if (!Number.isInteger(days)) return
    await this.#write(async (id, item) => {
      // The text still counts from the day on which it was filled in, which may be over by now.
      const untouched = inputs.days === derived.days
      const dueDate = untouched ? item.dueDate : typed ? dateKeyIn(days) : null
      const written = await this.#items.setDue(id, dueDate)
      this.#applied('days', inputs.days, written.dueDate === null ? '' : String(daysUntil(written.dueDate)))
    })
  }

  async applyRecur(): Promise<void> {
    const { recur } = this.#detail.state.get().inputs
    await this.#write(async id => {
      const written = await this.#items.setRecur(id, recur)
      this.#applied('recur', recur, written.recur ?? '')
    })
  }

  /** Leaving the field without a new rule in it changes nothing. */
  async leaveRecur(): Promise<void> {
    const { inputs, item } = this.#detail.state.get()
    if (inputs.recur.trim() !== (item?.recur ?? '')) await this.applyRecur()
  }

  /** Shows what became of a typed text, unless the user has typed on. */
  #applied(input: keyof ScheduleTexts, text: string, became: string): void {
    if (this.#detail.state.get().inputs[input] === text) this.#detail.editSchedule(input, became)
  }

  #write(work: (id: string, item: Item) => Promise<unknown>): Promise<boolean> {
    return this.#detail.write(() => {
      const item = this.#detail.state.get().item!
      return work(item.id, item)
    })
  }
}

const sectionSeen = ({ workspaceId, sectionId }: Item) => ({ workspaceId, sectionId })
