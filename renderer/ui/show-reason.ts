import { rendered } from './rendered.ts'

/** Scrolls to the notice that says why something is refused. Each time, since the user may have scrolled away since. */
export async function showReason(reason: string): Promise<void> {
  await rendered()
  for (const notice of document.querySelectorAll('.notice.wrong')) {
    if (notice.textContent.includes(reason)) notice.scrollIntoView({ block: 'nearest' })
  }
}
