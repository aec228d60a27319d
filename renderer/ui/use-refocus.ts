import { useLayoutEffect, useRef, useState } from 'react'
import { isFocusLost } from './focus.ts'

type Find = () => HTMLElement | null | undefined

/** For an action that removes its own control: names the element to focus once that control is gone. */
export function useRefocus(): (find: Find) => void {
  const wanted = useRef<{ find: Find; from: Element | null } | null>(null)
  const [, render] = useState({})
  // Checked after every render, since it may take several until the control is removed.
  useLayoutEffect(() => {
    if (!wanted.current) return
    const { find, from } = wanted.current
    if (!isFocusLost() && document.activeElement === from) return
    wanted.current = null
    if (isFocusLost()) find()?.focus({ preventScroll: true })
  })
  return find => {
    wanted.current = { find, from: document.activeElement }
    render({})
  }
}
