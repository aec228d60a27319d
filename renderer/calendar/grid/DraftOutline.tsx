import { dayEntries } from '../entries/day-layout.ts'
import { PIXELS_PER_MINUTE } from '../entries/days.ts'
import { type Timing, wallClockOf } from '../entries/entry.ts'

/** The outline of the editor's unsaved times in a day column. It looks like that of an event being drawn. */
export function DraftOutline({ draft, day, zone }: { draft: Timing; day: string; zone: string }) {
  const [segment] = dayEntries([draft], day, zone)
  if (!segment) return null
  const { top, bottom } = segment
  const { start, end } = wallClockOf(draft, zone)
  const place = { top: top * PIXELS_PER_MINUTE, height: (bottom - top) * PIXELS_PER_MINUTE }
  return (
    <div className="cal-drawn is-draft" style={place} aria-hidden="true">
      {start.slice(11)} – {end.slice(11)}
    </div>
  )
}
