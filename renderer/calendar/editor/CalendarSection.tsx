import { type ReactNode, useState } from 'react'
import { Icon, type IconName } from '../../ui/Icon.tsx'

interface CalendarSectionProps {
  icon: IconName
  label: string
  /** Whether it is open at first. */
  expanded?: boolean
  children: ReactNode
}

/** A collapsible part of the editor. Its fields stay mounted while it is closed, and an invalid one opens it. */
export function CalendarSection({ icon, label, expanded = false, children }: CalendarSectionProps) {
  const [startsOpen] = useState(expanded)
  return (
    <details
      className="cal-section"
      open={startsOpen}
      onToggle={focusText}
      onInvalidCapture={({ currentTarget }) => {
        currentTarget.open = true
      }}
    >
      <summary>
        <Icon name={icon} className="s16" />
        <span className="cut grow" title={label}>
          {label}
        </span>
        <Icon name="right" className="s14" />
      </summary>
      <div className="cal-section-body">{children}</div>
    </details>
  )
}

/** Letters typed after opening a section are meant for its text field. On the summary, they would be lost. */
function focusText({ currentTarget: section }: { currentTarget: HTMLDetailsElement }): void {
  if (!section.open || document.activeElement?.parentElement !== section) return
  section.querySelector<HTMLElement>(':is(input:not([type]), textarea):enabled')?.focus()
}
