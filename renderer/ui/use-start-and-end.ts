import { useRef } from 'react'
import { endWithSameLength, type StartAndEnd } from '../view/length.ts'

/**
 * Props for the two `DateField`s of a form. Changing the start keeps the length; changing the end changes it. `zone` is
 * that of the times.
 */
export function useStartAndEnd(
  { start, end }: StartAndEnd,
  zone: string,
  onChange: (changed: Partial<StartAndEnd>) => void,
) {
  // Typing 14:00 sets the start to 01:00 first, so the length is that from before the first key press.
  const typing = useRef<{ before: StartAndEnd; now: StartAndEnd } | null>(null)
  function begin() {
    if (start) typing.current = null
  }
  return {
    start: {
      value: start,
      onFocus: begin,
      onPointerDown: begin,
      onChange(typed: string) {
        const { now } = typing.current ?? {}
        // Other values than those were read from elsewhere meanwhile.
        const before = now?.start === start && now.end === end ? typing.current!.before : { start, end }
        const changed = { start: typed, end: typed ? endWithSameLength(before, typed, zone) : end }
        typing.current = { before, now: changed }
        onChange(changed)
      },
    },
    end: { value: end, onChange: (typed: string) => onChange({ end: typed }) },
  }
}
