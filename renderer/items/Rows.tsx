import { memo, startTransition, useEffect, useMemo, useRef, useState } from 'react'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { ItemRow, type RowActions, type RowLook } from './ItemRow.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'

/** Rows are rendered in chunks of this many, each only while it is near the viewport. */
const STRETCH = 20

/** The rows of one group. `before` is the number of rows above it on the page. */
export function Rows({ items, before = 0 }: { items: ItemSummary[]; before?: number }) {
  const { model, embedded, look, openItemId, topItemId } = useItemsPage()
  const dragged = useItemsState(model, state => state.dragging?.item.id ?? null)
  const stretches = useMemo(
    () =>
      Array.from({ length: Math.ceil(items.length / STRETCH) }, (_, at) =>
        items.slice(at * STRETCH, (at + 1) * STRETCH),
      ),
    [items],
  )
  return stretches.map((stretch, at) => (
    <Stretch
      // biome-ignore lint/suspicious/noArrayIndexKey: a chunk is a range of positions, whatever its items
      key={at}
      items={stretch}
      near={before + at * STRETCH < 2 * STRETCH}
      kept={topItemId !== null && stretch.some(({ id }) => id === topItemId)}
      look={look}
      actions={embedded ? model.cardActions : model.rowActions}
      openItemId={openItemId}
      dragged={dragged}
    />
  ))
}

interface StretchProps {
  items: ItemSummary[]
  /** Rendered from the start. */
  near: boolean
  /** Rendered even when far from the viewport. */
  kept: boolean
  look: RowLook
  actions: RowActions
  openItemId: string | null
  dragged: string | null
}

const Stretch = memo(function Stretch(props: StretchProps) {
  const { items, near, kept, look, actions, openItemId, dragged } = props
  const [isNear, setNear] = useState(near)
  const drawn = isNear || kept
  /** The height when it was last rendered, for its placeholder. */
  const [height, setHeight] = useState<number | null>(null)
  const place = useRef<HTMLUListElement>(null)
  useEffect(() => {
    const list = place.current!
    const observer = new IntersectionObserver(
      entries => {
        const { isIntersecting: isNear, boundingClientRect: box } = entries.at(-1)!
        // For cards, the chunks have `display: contents` and thus no box to observe. They stay rendered.
        if (!isNear && box.width === 0) return
        // The focused row and the dragged one must stay in the document.
        if (!isNear && (list.contains(document.activeElement) || list.querySelector('.is-dragged'))) return
        // As a transition, so that rendering doesn't block scrolling.
        startTransition(() => {
          if (!isNear) setHeight(box.height)
          setNear(isNear)
        })
      },
      { scrollMargin: '1000px' } as IntersectionObserverInit,
    )
    observer.observe(list)
    return () => observer.disconnect()
  }, [])

  return (
    <ul
      ref={place}
      className={drawn ? 'stretch' : 'stretch is-far'}
      style={drawn ? undefined : { height: height ?? `calc(${items.length} * var(--row-guess))` }}
    >
      {drawn &&
        items.map(item => (
          <ItemRow
            key={item.id}
            item={item}
            look={look}
            actions={actions}
            open={item.id === openItemId}
            dragged={item.id === dragged}
          />
        ))}
    </ul>
  )
})
