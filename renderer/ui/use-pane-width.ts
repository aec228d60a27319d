import { useLayoutEffect, useState } from 'react'
import { type Pane, rememberWidth, storedWidth } from './pane-width.ts'
import { dragging } from './Splitter.tsx'

/** A pane as wide as the user left it; until they choose, the style sheet's width holds. */
export function usePaneWidth(pane: Pane) {
  const [width, setWidth] = useState(() => storedWidth(pane, null))
  useLayoutEffect(() => {
    if (dragging()) return
    const { style } = document.documentElement
    if (width === null) style.removeProperty(pane.cssVar)
    else style.setProperty(pane.cssVar, `${width}px`)
  }, [pane, width])
  return {
    width,
    onBegin: setWidth,
    onSettled(next: number) {
      setWidth(next)
      rememberWidth(pane, next)
    },
  }
}
