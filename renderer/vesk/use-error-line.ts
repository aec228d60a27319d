import { useState } from 'react'
import { failureText } from '../ui/ipc-error.ts'

/** Runs an action whose failure shows in the page's one error line; true when it succeeded. */
export type Guarded = (action: () => Promise<unknown>) => Promise<boolean>

/** One error line for actions that don't wait for each other: opening a program may take its time. */
export function useErrorLine() {
  const [error, setError] = useState('')
  const guarded: Guarded = async action => {
    setError('')
    try {
      await action()
      return true
    } catch (failure) {
      setError(failureText(failure))
      return false
    }
  }
  return { error, setError, guarded }
}
