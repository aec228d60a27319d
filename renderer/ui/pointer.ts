/** A press that never ends here: a native list of choices has taken it over. */
const LONGEST_MS = 600

let press: PromiseWithResolvers<void> | null = null

function release(): void {
  const ended = press
  press = null
  // The click comes after the release.
  setTimeout(() => ended?.resolve())
}

if (typeof window !== 'undefined') {
  window.addEventListener('pointerdown', () => (press ??= Promise.withResolvers()), true)
  for (const end of ['pointerup', 'pointercancel', 'blur']) window.addEventListener(end, release, true)
}

/** Waits until no button is pressed: what moves in the middle of a click makes it land elsewhere. */
export async function pointerReleased(): Promise<void> {
  if (press) await Promise.race([press.promise, new Promise(done => setTimeout(done, LONGEST_MS))])
}

/**
 * For a button that comes under the pointer with a first click, or changes its meaning by it: the second click of a
 * double click was meant for what stood there before.
 */
export const firstClick = (act: () => unknown) => (click: { detail: number }) => {
  if (click.detail < 2) act()
}
