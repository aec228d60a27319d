import { useLayoutEffect, useState } from 'react'
import { type Pane, rememberWidth, storedWidth } from './pane-width.ts'
import { dragging } from './Splitter.tsx'

/** Applies and stores the width that the user chose for a pane. Until then the style sheet's width applies. */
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
