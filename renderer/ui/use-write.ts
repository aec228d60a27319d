import { useCallback, useRef, useState } from 'react'
import { failureText } from './ipc-error.ts'
import { useKeptFocus } from './use-kept-focus.ts'

/** One write at a time, with what it has to say: a second call while one runs does nothing. */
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

  /** Says something that no work has said. */
  const fail = useCallback((error: string) => setState(now => ({ ...now, error })), [])

  return { ...state, write, fail, clearError: () => fail('') }
}
