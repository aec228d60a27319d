/** Saves a screen's pending input. Returns false if the screen can't be left yet; the screen then shows why. */
export type Flush = () => boolean | Promise<boolean>

/** Registers a flush with the main window. Returns the function that unregisters it. */
export type RegisterFlush = (flush: Flush) => () => void

/** What would interrupt running uploads: opening another vesk, changing the account, or an export. */
export type ImageLeave = 'vesk' | 'profile' | 'export'

/**
 * `check` asks the user for confirmation while pictures are uploading, and returns whether to go on. `cancel` closes
 * an open confirmation, and `check` then returns false.
 */
export type RegisterImageLeave = (
  check: (kind: ImageLeave) => boolean | Promise<boolean>,
  cancel: () => void,
) => () => void

/** The checks that the open screens have registered, run before the main window navigates. */
export class Checks {
  readonly #item = slot<Flush>()
  readonly #workspace = slot<Flush>()
  readonly #board = slot<Flush>()
  readonly #images = slot<{ check: Parameters<RegisterImageLeave>[0]; cancel: () => void }>()

  readonly onItemFlush: RegisterFlush = this.#item.set
  readonly onWorkspaceFlush: RegisterFlush = this.#workspace.set
  readonly onBoardFlush: RegisterFlush = this.#board.set
  readonly onImageLeave: RegisterImageLeave = (check, cancel) => this.#images.set({ check, cancel })

  readonly canLeaveItem = async (): Promise<boolean> => (await this.#item.held()?.()) ?? true

  readonly canLeave = async (): Promise<boolean> =>
    (await this.canLeaveItem()) &&
    ((await this.#workspace.held()?.()) ?? true) &&
    ((await this.#board.held()?.()) ?? true)

  readonly canLeaveImages = async (kind: ImageLeave): Promise<boolean> =>
    (await this.#images.held()?.check(kind)) ?? true

  readonly withdrawImageQuestion = (): void => this.#images.held()?.cancel()
}

/** Holds one registration. Unregistering does nothing once another registration has replaced it. */
function slot<Registration>() {
  let held: { registration: Registration } | null = null
  return {
    held: () => held?.registration,
    set(registration: Registration) {
      const own = { registration }
      held = own
      return () => {
        if (held === own) held = null
      }
    },
  }
}
