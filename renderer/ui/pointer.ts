/** The longest wait for a release: after a press on a native select, `pointerup` never arrives. */
const LONGEST_MS = 600

/** A hand moves the mouse this far while it clicks. */
const CLICK_PX = 4

let press: PromiseWithResolvers<void> | null = null
let pressedAt = { clientX: -Infinity, clientY: 0 }

function release(): void {
  const ended = press
  press = null
  // Resolve after the click event, which follows `pointerup`.
  setTimeout(() => ended?.resolve())
}

if (typeof window !== 'undefined') {
  const onDown = ({ clientX, clientY }: PointerEvent) => {
    press ??= Promise.withResolvers()
    pressedAt = { clientX, clientY }
  }
  window.addEventListener('pointerdown', onDown, true)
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

/** Whether the mouse has left the place of the last click. */
export const hasMovedOn = ({ clientX, clientY }: Pick<MouseEvent, 'clientX' | 'clientY'>): boolean =>
  Math.hypot(clientX - pressedAt.clientX, clientY - pressedAt.clientY) > CLICK_PX
