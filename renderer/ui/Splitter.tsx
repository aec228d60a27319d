import type { KeyboardEvent, PointerEvent } from 'react'
import type { Pane } from './pane-width.ts'
import './splitter.css'

/** Pixels per press of an arrow key. */
const STEP = 16

interface SplitterProps {
  /** The pane it resizes; a double click restores the default width. */
  pane: Pane
  /** The width that the user has chosen, or null. */
  width: number | null
  /** 1 for a pane left of the splitter, -1 for one right of it. */
  dir: 1 | -1
  onBegin: (width: number | null) => void
  onSettled: (width: number) => void
  label: string
  className?: string
}

/** The handle that resizes a pane. Dragging changes only the CSS variable, so nothing re-renders. */
export function Splitter({
  pane: { cssVar, min, max, width: usual },
  width: chosen,
  dir,
  onBegin,
  onSettled,
  label,
  className = '',
}: SplitterProps) {
  const show = (width: number) => document.documentElement.style.setProperty(cssVar, `${width}px`)

  function set(width: number) {
    show(width)
    onBegin(width)
    onSettled(width)
  }

  /** The pane's current width, and a clamp that respects its limits and its neighbour's minimum width. */
  function measure(splitter: HTMLElement) {
    const before = splitter.previousElementSibling
    // The sidebar's splitter is the last element of its landmark.
    const after = splitter.nextElementSibling ?? splitter.parentElement?.nextElementSibling
    const [pane, other] = dir === 1 ? [before, after] : [after, before]
    if (!pane) return null
    const start = pane.getBoundingClientRect().width
    const spare = other
      ? other.getBoundingClientRect().width - (Number.parseFloat(getComputedStyle(other).minWidth) || 0)
      : 0
    const widest = Math.min(max, start + Math.max(0, spare))
    return { start, within: (width: number) => Math.min(Math.max(width, min), widest) }
  }

  function onPointerDown(press: PointerEvent<HTMLElement>) {
    if (press.button !== 0) return
    press.preventDefault()
    const measured = measure(press.currentTarget)
    if (!measured) return

    const { start, within } = measured
    const { style } = document.documentElement
    const before = style.getPropertyValue(cssVar)
    const follow = new AbortController()
    let width: number | undefined

    const move = ({ clientX }: { clientX: number }) => {
      if (width === undefined) {
        document.body.classList.add('is-resizing')
        onBegin(start)
      }
      width = within(start + (clientX - press.clientX) * dir)
      show(width)
    }
    const end = () => {
      follow.abort()
      document.body.classList.remove('is-resizing')
      if (width !== undefined) onSettled(width)
    }
    const onKey = (key: globalThis.KeyboardEvent) => {
      if (key.key !== 'Escape') return
      // A text field still has the focus, and would drop its text.
      key.preventDefault()
      key.stopImmediatePropagation()
      width = undefined
      end()
      style.setProperty(cssVar, before)
      onBegin(chosen)
    }
    window.addEventListener('pointermove', move, follow)
    window.addEventListener('pointerup', end, follow)
    window.addEventListener('pointercancel', end, follow)
    // On Windows, another window may get the release.
    window.addEventListener('blur', end, follow)
    window.addEventListener('keydown', onKey, { capture: true, signal: follow.signal })
  }

  function onKeyDown(press: KeyboardEvent<HTMLElement>) {
    const { key, altKey, ctrlKey, metaKey } = press
    const way = { ArrowLeft: -1, ArrowRight: 1 }[key]
    const measured = measure(press.currentTarget)
    if (!way || !measured || altKey || ctrlKey || metaKey) return
    press.preventDefault()
    set(measured.within(measured.start + way * dir * STEP))
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> can't be dragged
    <div
      role="separator"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={Math.round(chosen ?? usual)}
      className={`splitter ${className}`}
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
      onDoubleClick={() => set(usual)}
    />
  )
}

/** True while a splitter is being dragged. */
export const dragging = (): boolean => document.body.classList.contains('is-resizing')
