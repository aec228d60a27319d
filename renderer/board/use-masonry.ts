import { type CSSProperties, type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { columnCount, GAP, type MasonryCard, masonry, ROW } from './masonry.ts'

/** What a card is taller than its content by. */
const FRAME = 2

interface Measured {
  columns: number
  heights: ReadonlyMap<string, number>
  /** The cards and columns that were in force when the heights were read; null when they have changed since. */
  layout: string | null
}

interface Masonry {
  /** The grid; each of its children names its card by `data-card` and holds what is measured in `data-content`. */
  grid: RefObject<HTMLDivElement | null>
  /** Of all columns together; none with one column, in which cards simply follow each other. */
  height: number | undefined
  placement: (key: string) => CSSProperties | undefined
}

/** The next board will be as wide as the last one: beginning with its columns saves laying the cards out twice. */
let lastColumns = 1

/**
 * Lays cards out in columns by their measured heights. Until the cards or the columns change, each stays in its column,
 * whatever is written in it. Each is put at its place by itself: a grid of thousands of rows would lay all of them
 * out again when one moves.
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
    // Sizes change before they are painted: the cards below move in the same frame.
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
