import { createContext } from 'react'

/** Saves a screen's pending input. Returns false if the screen can't be left yet; the screen then shows why. */
export type Flush = () => boolean | Promise<boolean>

/** A screen's place in the main window. Flushes run in this order; before another item opens, only those of `item`. */
export type Place = 'item' | 'page' | 'board'

/** An action that would interrupt running uploads: opening another vesk, changing the account, or an export. */
export type ImageLeave = 'vesk' | 'profile' | 'export'

/** Whether uploads that are running may be interrupted. The board asks the user. */
export type ImageCheck = (kind: ImageLeave) => boolean | Promise<boolean>

/** The checks that the open screens have registered, run before the main window navigates. */
export class Checks {
  readonly #flushes = { item: new Set<Flush>(), page: new Set<Flush>(), board: new Set<Flush>() }
  readonly #images = new Set<ImageCheck>()

  /** Registers a screen's flush. Returns the function that unregisters it. */
  readonly onFlush = (place: Place, flush: Flush): (() => void) => added(this.#flushes[place], flush)
  readonly onImageLeave = (check: ImageCheck): (() => void) => added(this.#images, check)

  readonly canLeaveItem = (): Promise<boolean> => allow(this.#flushes.item)

  readonly canLeave = async (): Promise<boolean> => {
    const { item, page, board } = this.#flushes
    return (await allow(item)) && (await allow(page)) && (await allow(board))
  }

  readonly canLeaveImages = (kind: ImageLeave): Promise<boolean> => allow(this.#images, kind)
}

/** The main window's checks; other windows have none. */
export const ChecksContext = createContext<Checks | null>(null)

function added<Check>(checks: Set<Check>, check: Check): () => void {
  checks.add(check)
  return () => void checks.delete(check)
}

/** Runs the checks one after another until one refuses. */
async function allow<Args extends unknown[]>(
  checks: ReadonlySet<(...args: Args) => boolean | Promise<boolean>>,
  ...args: Args
): Promise<boolean> {
  for (const check of [...checks]) if (!(await check(...args))) return false
  return true
}
