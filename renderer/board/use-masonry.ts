import { type CSSProperties, type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { columnCount, GAP, type MasonryCard, masonry, ROW } from './masonry.ts'

/** How much taller a card is than its content. */
const FRAME = 2

interface Measured {
  columns: number
  heights: ReadonlyMap<string, number>
  /** The cards and columns for which the heights were measured; null if they have changed since. */
  layout: string | null
}

interface Masonry {
  /** The grid. Its children have the key in `data-card`, and the element to measure has `data-content`. */
  grid: RefObject<HTMLDivElement | null>
  /** The height of the grid; undefined with a single column, where normal layout is enough. */
  height: number | undefined
  placement: (key: string) => CSSProperties | undefined
}

/** The next board usually has the same width. Starting with its number of columns saves a second layout. */
let lastColumns = 1

/**
 * Lays cards out in columns by their measured heights. Until cards are added or removed, or the number of columns
 * changes, each stays in its column, even if its height changes. Cards are positioned absolutely, since a grid of
 * thousands of rows would lay out all of them whenever one moves.
 */
export function useMasonry(cards: readonly MasonryCard[]): Masonry {
  const grid = useRef<HTMLDivElement>(null)
  const [{ columns, heights, layout }, setMeasured] = useState<Measured>({
    columns: lastColumns,
    heights: new Map(),
    layout: null,
  })
  const held = useRef<{ layout: string; columns: Map<string, number> } | null>(null)
  const current = `${columns} ${cards.map(({ key, wide }) => `${key}${wide ? '!' : ''}`).join(' ')}`

  const places = useMemo(() => {
    const sized = cards.map(card => ({ ...card, height: heights.get(card.key) ?? 0 }))
    return masonry(sized, columns, held.current?.layout === current ? held.current.columns : null)
  }, [cards, columns, heights, current])

  useLayoutEffect(() => {
    if (layout !== current) return
    held.current = {
      layout: current,
      columns: new Map([...places].map(([key, { column }]) => [key, column])),
    }
  }, [layout, current, places])

  useLayoutEffect(() => {
    lastColumns = columns
    const element = grid.current!
    const measure = () =>
      setMeasured(before => {
        const width = element.clientWidth
        if (width <= 0) return before
        const counted = columnCount(width)
        const read = heightsIn(element)
        const next = {
          columns: counted,
          heights: sameHeights(before.heights, read) ? before.heights : read,
          layout: counted === columns ? current : null,
        }
        const fields = Object.keys(next) as (keyof Measured)[]
        return fields.every(name => next[name] === before[name]) ? before : next
      })

    measure()
    // Synchronously, so that the cards below move in the same frame.
    const observer = new ResizeObserver(() => flushSync(measure))
    observer.observe(element)
    for (const content of contentsOf(element)) observer.observe(content)
    return () => observer.disconnect()
  }, [current, columns])

  const ends = [...places.values()].map(({ rowStart, rowSpan }) => rowStart - 1 + rowSpan)
  const share = `(100% + ${GAP}px) / ${columns}`
  return {
    grid,
    height: columns === 1 ? undefined : Math.max(0, ...ends) * ROW,
    placement: key => {
      const place = places.get(key)
      if (columns === 1 || !place) return undefined
      const { column, rowStart, rowSpan, wide } = place
      return {
        position: 'absolute',
        top: (rowStart - 1) * ROW,
        left: `calc(${share} * ${column})`,
        width: wide ? '100%' : `calc(${share} - ${GAP}px)`,
        height: rowSpan * ROW - GAP,
      }
    },
  }
}

const contentsOf = (grid: HTMLElement) => grid.querySelectorAll<HTMLElement>('[data-content]')

function heightsIn(grid: HTMLElement): Map<string, number> {
  const heights = new Map<string, number>()
  for (const content of contentsOf(grid)) {
    const key = content.closest<HTMLElement>('[data-card]')?.dataset.card
    if (key) heights.set(key, content.offsetHeight + FRAME)
  }
  return heights
}

const sameHeights = (a: ReadonlyMap<string, number>, b: ReadonlyMap<string, number>) =>
  a.size === b.size && [...a].every(([key, height]) => b.get(key) === height)
