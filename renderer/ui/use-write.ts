import { useCallback, useRef, useState } from 'react'
import { failureText } from './ipc-error.ts'
import { rendered } from './rendered.ts'
import { showReason } from './show-reason.ts'
import { useKeptFocus } from './use-kept-focus.ts'

/** Runs one write at a time and tracks `busy` and `error`. A second call while one runs is ignored. */
export function useWrite() {
  const running = useRef<Promise<string> | null>(null)
  const [state, setState] = useState({ busy: false, error: '' })
  useKeptFocus(state.busy)

  async function run(work: () => Promise<unknown>): Promise<string> {
    setState({ busy: true, error: '' })
    const error = await work().then(
      () => '',
      failure => failureText(failure),
    )
    running.current = null
    // A reason to stay, set by `fail` meanwhile, stays.
    setState(now => ({ busy: false, error: error || now.error }))
    return error
  }

  /** True once the work has succeeded; its failure shows as `error`. */
  async function write(work: () => Promise<unknown>): Promise<boolean> {
    if (running.current) return false
    running.current = run(work)
    return !(await running.current)
  }

  /** Waits until a running write has ended and its result is rendered. Resolves to its error, or to an empty text. */
  const idle = useCallback(async (): Promise<string> => {
    if (!running.current) return ''
    const error = await running.current
    await rendered()
    return error
  }, [])

  /** Sets the error message directly, as for a validation, and scrolls to it. */
  const fail = useCallback((error: string) => {
    setState(now => ({ ...now, error }))
    if (error) showReason(error)
  }, [])

  return { ...state, write, idle, fail, clearError: () => fail('') }
}
