/** The longest wait for a release: after a press on a native select, `pointerup` never arrives. */
const LONGEST_MS = 600

let press: PromiseWithResolvers<void> | null = null

function release(): void {
  const ended = press
  press = null
  // Resolve after the click event, which follows `pointerup`.
  setTimeout(() => ended?.resolve())
}

if (typeof window !== 'undefined') {
  window.addEventListener('pointerdown', () => (press ??= Promise.withResolvers()), true)
  for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, release, true)
  // Not while capturing: each press takes the focus from a field, whose own event would count.
  window.addEventListener('blur', release)
}

/** Waits until no pointer button is down: a layout shift during a click makes it hit another element. */
export async function pointerReleased(): Promise<void> {
  const waited = press
  if (!waited) return
  await Promise.race([waited.promise, new Promise(done => setTimeout(done, LONGEST_MS))])
  // Else everything would wait as long again, until the next press.
  if (press === waited) press = null
}
