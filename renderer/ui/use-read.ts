import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { followChanges, NewestRead, type ReadTriggers } from './reading.ts'
import { useLatest } from './use-latest.ts'

interface ReadOptions extends ReadTriggers {
  /** While false, nothing is read and the last value stays. */
  enabled?: boolean
  /** Also called with the error, for a screen that shows one error line for reads and writes. */
  onError?: (error: string) => void
}

export interface Read<Value> {
  /** The newest answer, null before the first. It stays while the next read runs, and when that fails. */
  value: Value | null
  /** Why the newest read failed, ready to show; empty otherwise. */
  error: string
  /** True until a read for the current `deps` has answered or failed. */
  loading: boolean
  /** Reads again, as after this window's own write. Never rejects. */
  reload: () => Promise<void>
  /** Sets the value without reading, such as to a write's result. */
  setValue: (next: Value | ((previous: Value | null) => Value | null)) => void
}

/**
 * Reads on mount, when one of `deps` changes, and on each of the triggers. Only the newest read is applied, and none
 * after unmount. `read` and the options may be new on every render; new triggers take effect when `deps` change.
 */
export function useRead<Value>(
  read: () => Promise<Value>,
  deps: readonly unknown[],
  { enabled = true, onError, ...triggers }: ReadOptions = {},
): Read<Value> {
  // The object's identity tells whether an answer is for the current `deps`.
  const query = useMemo(() => ({ enabled }), [enabled, ...deps])
  const [state, setState] = useState({ value: null as Value | null, error: '', query: {} })
  const [reads] = useState(() => new NewestRead())
  const latest = useLatest({ read, onError, triggers, query })
  const active = useRef(false)

  const reload = useCallback(async () => {
    if (!active.current) return
    const { read, query } = latest.current
    await reads.run(
      read,
      value => setState({ value, error: '', query }),
      error => {
        setState(({ value }) => ({ value, error, query }))
        latest.current.onError?.(error)
      },
    )
  }, [reads, latest])

  useEffect(() => {
    if (!query.enabled) return
    active.current = true
    reload()
    const unsubscribe = followChanges(latest.current.triggers, reload)
    return () => {
      active.current = false
      unsubscribe()
      reads.cancel()
    }
  }, [query, reload, reads, latest])

  const setValue = useCallback<Read<Value>['setValue']>(
    next => setState(now => ({ ...now, value: next instanceof Function ? next(now.value) : next })),
    [],
  )

  return {
    value: state.value,
    error: state.error,
    loading: enabled && state.query !== query,
    reload,
    setValue,
  }
}
