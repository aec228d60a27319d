import type { ReactNode } from 'react'

/** A number beside a name, with a label for screen readers. */
export interface CountBadge {
  value: number
  label: string
}

interface NavSectionProps {
  title: string
  /** A button at the end of the heading. */
  action?: ReactNode
  children: ReactNode
}

/** A section of the sidebar: a heading and its rows. */
export const NavSection = ({ title, action, children }: NavSectionProps) => (
  <section className="nav-section" aria-label={title}>
    <header>
      <h2>{title}</h2>
      {action}
    </header>
    <ul>{children}</ul>
  </section>
)

interface NavRowProps {
  label: string
  count?: CountBadge | null
  selected?: boolean
  disabled?: boolean
  className?: string
  onSelect: () => void
  /** Shown beside the row's button. */
  children?: ReactNode
}

export function NavRow({
  label,
  count,
  selected,
  disabled,
  className = '',
  onSelect,
  children,
}: NavRowProps) {
  const spoken = count ? `${label}, ${count.label}` : label
  return (
    <li className="nav-row">
      <button
        type="button"
        className={`side-row ${selected ? 'is-on' : ''} ${className}`}
        aria-current={selected ? 'true' : undefined}
        aria-label={count ? spoken : undefined}
        title={spoken}
        disabled={disabled}
        onClick={onSelect}
      >
        <span className="cut">{label}</span>
        {count && (
          <span className={`count ${count.value === 0 ? 'is-zero' : ''}`} aria-hidden>
            {count.value}
          </span>
        )}
      </button>
      {children}
    </li>
  )
}
