import { useLayoutEffect, useState } from 'react'
import { isFocusLost } from './focus.ts'

type Find = () => HTMLElement | null | undefined

/** For an action that removes its own control: names the element to focus after the next render. */
export function useRefocus(): (find: Find) => void {
  const [find, setFind] = useState<Find>()
  useLayoutEffect(() => {
    if (isFocusLost()) find?.()?.focus({ preventScroll: true })
  }, [find])
  return next => setFind(() => next)
}
