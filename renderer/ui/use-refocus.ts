import { useLayoutEffect, useState } from 'react'
import { isFocusLost } from './focus.ts'

type Find = () => HTMLElement | null | undefined

/** For an action that takes its own control away: says where the keyboard goes on, once the result is drawn. */
export function useRefocus(): (find: Find) => void {
  const [find, setFind] = useState<Find>()
  useLayoutEffect(() => {
    if (isFocusLost()) find?.()?.focus({ preventScroll: true })
  }, [find])
  return next => setFind(() => next)
}
