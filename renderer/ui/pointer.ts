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
  // Without `capture`, which would also report the blur of each field.
  window.addEventListener('blur', release)
}

/** Waits until no pointer button is down: a layout shift during a click makes it hit another element. */
export async function pointerReleased(): Promise<void> {
  const waited = press
  if (!waited) return
  await Promise.race([waited.promise, new Promise(done => setTimeout(done, LONGEST_MS))])
  // After a time-out, forget the press, or every later call would wait for it again.
  if (press === waited) press = null
}
