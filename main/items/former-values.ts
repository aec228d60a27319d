import type { Item } from '#shared/records/item.ts'
import type { Timebox } from '#shared/records/timebox.ts'

type Fields = Partial<Item>

interface Edit {
  /** The fields that the user changed, as they were. */
  from: Fields
  /** The fields that changed with them: as they were, and as they are now. */
  lost: Fields
  left: Fields
  /** The timeboxes that were removed. */
  timeboxes: Timebox[]
}

/**
 * Remembers what edits changed as a side effect, such as the time of a task whose date was cleared, so that going
 * back to the former date restores it. An edit is forgotten once those fields change in another way, and at midnight:
 * later on, an old date would come as a surprise.
 */
export class FormerValues {
  private readonly edits = new Map<string, Edit[]>()
  private day = ''

  /** The edit that `patch` takes back. */
  find(item: Item, patch: Fields, today: string): Edit | undefined {
    if (this.day !== today) this.edits.clear()
    this.day = today
    return this.valid(item).findLast(edit => takesBack(patch, edit) && agree(patch, edit.lost))
  }

  /** Call it after each edit. `effects` are the fields that changed with those of the patch. */
  record(item: Item, next: Item, patch: Fields, effects: Fields, timeboxes: Timebox[]): void {
    const edits = this.valid(item)
      .filter(edit => !takesBack(patch, edit) && agree(patch, edit.left))
      // Side effects of later edits, as of choosing a second wrong vesk, don't invalidate an earlier one.
      .map(edit => ({ ...edit, left: pick(next, edit.left) }))
    const from = pick(item, patch, name => item[name] !== next[name])
    const lost = pick(item, effects)
    const hasLost = timeboxes.length > 0 || !agree(next, lost)
    if (hasLost && Object.keys(from).length > 0) {
      edits.push({ from, lost, left: pick(next, effects), timeboxes })
    }
    this.edits.set(item.id, edits)
  }

  private valid(item: Item): Edit[] {
    return (this.edits.get(item.id) ?? []).filter(({ left }) => agree(item, left))
  }
}

const names = (fields: Fields) => Object.keys(fields) as (keyof Item)[]

/** The item's values of those fields. */
const pick = (item: Item, fields: Fields, isWanted = (_name: keyof Item) => true): Fields =>
  Object.fromEntries(
    names(fields)
      .filter(isWanted)
      .map(name => [name, item[name]]),
  )

/** Whether no field has two values. */
const agree = (some: Fields, others: Fields): boolean =>
  names(others).every(name => !(name in some) || some[name] === others[name])

const takesBack = (patch: Fields, { from }: Edit): boolean =>
  names(from).every(name => name in patch) && agree(patch, from)
