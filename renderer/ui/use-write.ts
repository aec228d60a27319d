import { useCallback, useRef, useState } from 'react'
import { failureText } from './ipc-error.ts'
import { rendered } from './rendered.ts'
import { useKeptFocus } from './use-kept-focus.ts'

/** Runs one write at a time and tracks `busy` and `error`. A second call while one runs is ignored. */
export function useWrite() {
  const running = useRef<Promise<boolean> | null>(null)
  const [state, setState] = useState({ busy: false, error: '' })
  useKeptFocus(state.busy)

  async function run(work: () => Promise<unknown>): Promise<boolean> {
    setState({ busy: true, error: '' })
    const error = await work().then(
      () => '',
      failure => failureText(failure),
    )
    running.current = null
    setState({ busy: false, error })
    return !error
  }

  /** True once the work has succeeded; its failure shows as `error`. */
  async function write(work: () => Promise<unknown>): Promise<boolean> {
    if (running.current) return false
    running.current = run(work)
    return running.current
  }

  /** Resolves once no write is running and the result of the last one is rendered. */
  const idle = useCallback(async (): Promise<void> => {
    if (!running.current) return
    await running.current
    await rendered()
  }, [])

  /** Sets the error message directly, as for a validation. */
  const fail = useCallback((error: string) => setState(now => ({ ...now, error })), [])

  return { ...state, write, idle, fail, clearError: () => fail('') }
}
