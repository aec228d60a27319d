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
