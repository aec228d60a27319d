import { type ReactNode, useId, useState } from 'react'
import { Icon } from './Icon.tsx'

interface FoldProps {
  label: ReactNode
  className?: string
  /** If omitted, the component keeps its own state and starts closed. */
  open?: boolean
  onToggle?: (open: boolean) => void
  /** Keeps the children mounted while hidden, for those that hold unsaved input. */
  keepMounted?: boolean
  children: ReactNode
}

/** A disclosure: a button that shows and hides its children, which are mounted only while shown. */
export function Fold({ label, className = '', open, onToggle, keepMounted, children }: FoldProps) {
  const id = useId()
  const [ownOpen, setOwnOpen] = useState(false)
  const shown = open ?? ownOpen
  return (
    <>
      <button
        type="button"
        className={`fold ${className}`}
        aria-expanded={shown}
        aria-controls={id}
        onClick={() => {
          setOwnOpen(!shown)
          onToggle?.(!shown)
        }}
      >
        <Icon name="right" />
        {label}
      </button>
      <div id={id} hidden={!shown}>
        {(shown || keepMounted) && children}
      </div>
    </>
  )
}
