import type { ReactNode } from 'react'
import './session.css'

/** The head of a page while a session runs: one strip of paper, or two lines where there is little space. */
export const SessionStrip = ({ children }: { children: ReactNode }) => (
  <div className="sess-box">
    <header className="sess">{children}</header>
  </div>
)
