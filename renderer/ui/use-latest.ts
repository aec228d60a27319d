import { type RefObject, useInsertionEffect, useRef } from 'react'

/** The value of the latest render, for callbacks that outlive it. Up to date before any other effect runs. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value)
  useInsertionEffect(() => {
    latest.current = value
  })
  return latest
}
