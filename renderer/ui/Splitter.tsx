import type { PointerEvent } from 'react'
import type { Pane } from './pane-width.ts'
import './splitter.css'

interface SplitterProps extends Pick<Pane, 'cssVar' | 'min' | 'max'> {
  /** The width that a double click restores. */
  reset: number
  /** 1 where the pane stands before the seam, -1 where it stands after it. */
  dir: 1 | -1
  onBegin: (width: number) => void
  onSettled: (width: number) => void
  label: string
  className?: string
}

/** The seam beside a pane. While it is pulled only the style variable changes, so nothing else is drawn again. */
export function Splitter({
  cssVar,
  min,
  max,
  reset,
  dir,
  onBegin,
  onSettled,
  label,
  className = '',
}: SplitterProps) {
  const show = (width: number) => document.documentElement.style.setProperty(cssVar, `${width}px`)

  function onPointerDown(press: PointerEvent<HTMLElement>) {
    if (press.button !== 0) return
    press.preventDefault()
    const { previousElementSibling: before, nextElementSibling: after } = press.currentTarget
    const [pane, other] = dir === 1 ? [before, after] : [after, before]
    if (!pane) return

    const start = pane.getBoundingClientRect().width
    const room = other
      ? other.getBoundingClientRect().width - (Number.parseFloat(getComputedStyle(other).minWidth) || 0)
      : 0
    const widest = Math.min(max, start + Math.max(0, room))
    const follow = new AbortController()
    let width: number | undefined

    const move = ({ clientX }: { clientX: number }) => {
      if (width === undefined) {
        document.body.classList.add('is-resizing')
        onBegin(start)
      }
      width = Math.min(Math.max(start + (clientX - press.clientX) * dir, min), widest)
      show(width)
    }
    const end = () => {
      follow.abort()
      document.body.classList.remove('is-resizing')
      if (width !== undefined) onSettled(width)
    }
    window.addEventListener('pointermove', move, follow)
    window.addEventListener('pointerup', end, follow)
    window.addEventListener('pointercancel', end, follow)
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule between paragraphs can't be pulled
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      className={`splitter ${className}`}
      onPointerDown={onPointerDown}
      onDoubleClick={() => {
        show(reset)
        onBegin(reset)
        onSettled(reset)
      }}
    />
  )
}

/** True while a seam is being pulled. */
export const dragging = (): boolean => document.body.classList.contains('is-resizing')
