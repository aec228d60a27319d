import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useNear } from '../ui/use-near.ts'

const BATCH = 100

/**
 * Renders a long list in batches as the user scrolls. Render the first `count` rows, then `remaining`, a placeholder
 * whose height is computed with the CSS variable `--row-height`. A new `filter` starts with the first batch again.
 */
export function useBatches(
  total: number,
  filter: unknown,
  atLeast = 0,
): { count: number; remaining: ReactNode } {
  const [rendered, setRendered] = useState({ filter, count: BATCH })
  const count = Math.max(atLeast, rendered.filter === filter ? rendered.count : BATCH)
  const remaining = total > count && (
    <Remaining
      key={count}
      rows={total - count}
      onNear={() => setRendered({ filter, count: count + BATCH })}
    />
  )
  return { count, remaining }
}

function Remaining({ rows, onNear }: { rows: number; onNear: () => void }) {
  const space = useRef<HTMLDivElement>(null)
  const near = useNear(space)
  useEffect(() => {
    if (near) onNear()
  }, [near, onNear])
  return <div ref={space} style={{ height: `calc(${rows} * var(--row-height))` }} />
}
