import { useCallback, useRef, useState } from 'react'
import { failureText } from './ipc-error.ts'
import { useKeptFocus } from './use-kept-focus.ts'

/** Runs one write at a time and tracks `busy` and `error`. A second call while one runs is ignored. */
export function useWrite() {
  const running = useRef(false)
  const [state, setState] = useState({ busy: false, error: '' })
  useKeptFocus(state.busy)

  /** True once the work has succeeded; its failure shows as `error`. */
  async function write(work: () => Promise<unknown>): Promise<boolean> {
    if (running.current) return false
    running.current = true
    setState({ busy: true, error: '' })
    const error = await work().then(
      () => '',
      failure => failureText(failure),
    )
    running.current = false
    setState({ busy: false, error })
    return !error
  }

  /** Sets the error message directly, as for a validation. */
  const fail = useCallback((error: string) => setState(now => ({ ...now, error })), [])

  return { ...state, write, fail, clearError: () => fail('') }
}
