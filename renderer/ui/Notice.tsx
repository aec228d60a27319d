import type { ReactNode } from 'react'

interface NoticeProps {
  /** An error: shown in red and announced as an alert. */
  wrong?: boolean
  className?: string
  children: ReactNode
}

/** An inline message, announced by screen readers. Use `.link` or `.btn` buttons for its actions. */
export const Notice = ({ wrong = false, className = '', children }: NoticeProps) => (
  <div className={`notice ${wrong ? 'wrong' : ''} ${className}`} role={wrong ? 'alert' : 'status'}>
    {children}
  </div>
)
