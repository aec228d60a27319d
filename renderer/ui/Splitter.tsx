import type { KeyboardEvent, PointerEvent } from 'react'
import type { Pane } from './pane-width.ts'
import './splitter.css'

/** What one press of an arrow key moves the seam by. */
const STEP = 16

interface SplitterProps {
  /** The pane it pulls; a double click restores its own width. */
  pane: Pane
  /** Its width now, as far as the user has chosen one. */
  width: number | null
  /** 1 where the pane stands before the seam, -1 where it stands after it. */
  dir: 1 | -1
  onBegin: (width: number) => void
  onSettled: (width: number) => void
  label: string
  className?: string
}

/** The seam beside a pane. While it is pulled only the style variable changes, so nothing else is drawn again. */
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

  /** The pane's width as it stands, and how wide it may become beside what it takes the room from. */
  function measure(seam: HTMLElement) {
    const { previousElementSibling: before, nextElementSibling: after } = seam
    const [pane, other] = dir === 1 ? [before, after] : [after, before]
    if (!pane) return null
    const start = pane.getBoundingClientRect().width
    const room = other
      ? other.getBoundingClientRect().width - (Number.parseFloat(getComputedStyle(other).minWidth) || 0)
      : 0
    const widest = Math.min(max, start + Math.max(0, room))
    return { start, within: (width: number) => Math.min(Math.max(width, min), widest) }
  }

  function onPointerDown(press: PointerEvent<HTMLElement>) {
    if (press.button !== 0) return
    press.preventDefault()
    const measured = measure(press.currentTarget)
    if (!measured) return

    const { start, within } = measured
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
    window.addEventListener('pointermove', move, follow)
    window.addEventListener('pointerup', end, follow)
    window.addEventListener('pointercancel', end, follow)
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
    // biome-ignore lint/a11y/useSemanticElements: a rule between paragraphs can't be pulled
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

/** True while a seam is being pulled. */
export const dragging = (): boolean => document.body.classList.contains('is-resizing')
