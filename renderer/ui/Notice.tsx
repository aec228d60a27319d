import type { ReactNode } from 'react'

interface NoticeProps {
  /** Something went wrong: said at once, in seal red. */
  wrong?: boolean
  className?: string
  children: ReactNode
}

/** One line in the page's flow, read aloud when it appears. Actions stand in it as `.link` or `.btn` buttons. */
export const Notice = ({ wrong = false, className = '', children }: NoticeProps) => (
  <div className={`notice ${wrong ? 'wrong' : ''} ${className}`} role={wrong ? 'alert' : 'status'}>
    {children}
  </div>
)
