import { useState } from 'react'
import { failureText } from '../ui/ipc-error.ts'

/** Runs an action and shows its error in the page's error line. Returns whether it succeeded. */
export type Guarded = (action: () => Promise<unknown>) => Promise<boolean>

export type ErrorLine = ReturnType<typeof useErrorLine>

/** One error line for actions that may run at the same time, since opening a program can take long. */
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
