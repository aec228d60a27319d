import { type ReactNode, useRef } from 'react'
import { useSkipCovered } from '../ui/use-skip-covered.ts'

/** The pane on the right, over the page: an open item, or the conflicts. */
export function SidePane({ label, children }: { label: string; children: ReactNode }) {
  const pane = useRef<HTMLElement>(null)
  useSkipCovered(pane, '.column')
  return (
    <aside ref={pane} className="detail" aria-label={label} tabIndex={-1}>
      <h1 className="hide">{label}</h1>
      {children}
    </aside>
  )
}
