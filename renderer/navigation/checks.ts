/** Settles what a screen still holds; false when it can't be left yet, and the screen shows why. */
export type Flush = () => boolean | Promise<boolean>

/** Hands the main window a flush; the answer takes it back, and only it. */
export type RegisterFlush = (flush: Flush) => () => void

/** What would end uploads that are still running: another vesk, another account, or an export. */
export type ImageLeave = 'vesk' | 'profile' | 'export'

/**
 * `check` asks the user while pictures are still uploading, and answers whether leaving may go on; `cancel`
 * withdraws a question that is still open, which then answers false.
 */
export type RegisterImageLeave = (
  check: (kind: ImageLeave) => boolean | Promise<boolean>,
  cancel: () => void,
) => () => void

/** The screens' say in whether the window may move on. */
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

/** Holds one registration; a screen that another has replaced can't take back the other's. */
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
