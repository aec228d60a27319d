import type { ReactNode } from 'react'
import './session.css'

/** The head of a page while a session runs. In a narrow window it has two lines. */
export const SessionStrip = ({ children }: { children: ReactNode }) => (
  <div className="sess-box">
    <header className="sess">{children}</header>
  </div>
)
