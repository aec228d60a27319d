import { useLayoutEffect, useState } from 'react'

type Find = () => HTMLElement | null | undefined

/** For an action that takes its own control away: says where the keyboard goes on, once the result is drawn. */
export function useRefocus(): (find: Find) => void {
  const [find, setFind] = useState<Find>()
  useLayoutEffect(() => {
    if (document.activeElement === document.body) find?.()?.focus({ preventScroll: true })
  }, [find])
  return next => setFind(() => next)
}
