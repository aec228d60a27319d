import { type DragEvent, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { shareTag } from '#shared/records/tag-ids.ts'
import type { VeskCard } from '#shared/records/vesk-card.ts'
import { UploadCard } from '../images/UploadCard.tsx'
import { useNavigation } from '../navigation/navigation.ts'
import type { RevealImage } from '../navigation/requests.ts'
import { useLatest } from '../ui/use-latest.ts'
import { BoardCard } from './BoardCard.tsx'
import { useBoard, useBoardState } from './board-context.ts'
import type { BoardState } from './board-model.ts'
import { byId } from './by-id.ts'
import { ComposerFields } from './ComposerFields.tsx'
import { CARD_KINDS } from './card-kinds.tsx'
import { ADDING } from './composer.ts'
import { GAP } from './masonry.ts'
import { isUploadCard, uploadCardKey, usePictureActions, useUploads } from './pictures/picture-context.ts'
import { useInPlaceFocus, useMovedFocus, useNextFocus, useReveal } from './use-card-focus.ts'
import { useMasonry } from './use-masonry.ts'

interface CardGridProps {
  hidden: boolean
  openItemId: string | null
  revealImage: RevealImage | null
  /** Called with true once all cards are rendered. */
  onComplete: (complete: boolean) => void
}

const NONE: VeskCard[] = []

/** How many cards are rendered at first, to fill the window. The others follow when the page is idle. */
const firstCards = () => Math.ceil(window.innerHeight / 45)
const MORE = 6

/** The cards of the board. They can be dragged to change their order. */
export function CardGrid({ hidden, openItemId, revealImage, onComplete }: CardGridProps) {
  const { model, tagIds } = useBoard()
  const cards = useBoardState(model, state => state.cards) ?? NONE
  const adding = useBoardState(model, ({ adding: draft }) =>
    draft && draft.kind !== 'task' ? draft.kind : null,
  )
  const taskViews = useBoardState(model, state => state.taskViews)
  const tagged = useBoardState(model, state => (tagIds ? state.items : null))
  const held = useBoardState(model, state => state.held)
  const images = useBoardState(model, state => (tagIds ? state.images : null))
  const uploads = useUploads()
  const { queue } = usePictureActions()

  // biome-ignore lint/correctness/useExhaustiveDependencies: tags matter only while a filter is set
  const shown = useMemo(
    () => (tagIds ? cards.filter(card => hasTag(card, tagIds, model.state)) : cards),
    [model, cards, tagIds, tagged, images, held],
  )
  const count = useGrowing(cards.length, onComplete)
  const entries = useMemo(() => {
    const wide = ({ refId }: VeskCard) => (byId(taskViews, refId)?.config.layout ?? 'list') !== 'list'
    const drawn = shown.slice(0, count).map(card => ({ key: card.key, wide: wide(card) }))
    const last = [...(adding ? [ADDING] : []), ...uploads.map(uploadCardKey)]
    return [...drawn, ...last.map(key => ({ key, wide: false }))]
  }, [shown, count, taskViews, adding, uploads])
  const { grid, height, placement } = useMasonry(entries)

  useReveal(grid, revealImage, count)
  useMovedFocus(grid)
  useNextFocus(grid)
  useInPlaceFocus(grid)

  const over = ({ target }: Pick<Event, 'target'>) => {
    const card = (target as Element).closest<HTMLElement>('[data-card]')
    const { dragged } = model.state
    const key = card?.dataset.card
    const takesDrop = key && key !== dragged && key !== ADDING && !isUploadCard(key)
    return dragged && card && takesDrop ? { card, key } : null
  }
  function onDragOver(drag: DragEvent) {
    const target = over(drag)
    if (target) drag.preventDefault()
    const key = target?.key ?? null
    if (model.state.target !== key) model.set({ target: key })
  }
  const onDrop = useLatest((drop: globalThis.DragEvent) => {
    const { dragged } = model.state
    // An item that is open beside the board covers some of the cards.
    if ((drop.target as Element).closest('dialog')) return
    const target = over(drop)
    if (target) {
      const { top, height } = target.card.getBoundingClientRect()
      model.drop(target.key, drop.clientY < top + height / 2)
    } else if (dragged) {
      // Dropped between the cards or below them, it goes after the one above.
      const above = shown.slice(0, count).findLast((_, at) => isAbove(grid.current!.children[at]!, drop))
      if (above) model.drop(above.key, false)
    }
  })
  useEffect(() => {
    // The free space below the cards isn't part of the grid.
    const area = grid.current!.closest<HTMLElement>('.vesk-body')!
    const drop = (event: globalThis.DragEvent) => onDrop.current(event)
    area.addEventListener('drop', drop)
    return () => area.removeEventListener('drop', drop)
  }, [grid, onDrop])

  const openKey = openItemId && openCardKey(openItemId, model.state)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: cards also move by their menus and by keys on their grips
    <div
      ref={grid}
      className="cards"
      style={{ height }}
      hidden={hidden}
      inert={hidden}
      onDragEnter={onDragOver}
      onDragOver={onDragOver}
    >
      {shown.slice(0, count).map((card, at) => (
        <div key={card.key} data-card={card.key} style={placement(card.key)}>
          <BoardCard
            card={card}
            first={at === 0}
            last={at === shown.length - 1}
            openItemId={card.key === openKey ? openItemId : null}
            editing={card.key === held?.key}
          />
        </div>
      ))}
      {adding && (
        <div key={ADDING} data-card={ADDING} style={placement(ADDING)}>
          <section className="sheet room-sheet card is-adding">
            <div className="card-in" data-content>
              <ComposerFields kind={adding} />
            </div>
          </section>
        </div>
      )}
      {uploads.map(entry => (
        <div key={entry.key} data-card={uploadCardKey(entry)} style={placement(uploadCardKey(entry))}>
          <section className="sheet room-sheet card is-upload">
            <div className="card-in" data-content>
              <UploadCard entry={entry} queue={queue} />
            </div>
          </section>
        </div>
      ))}
    </div>
  )
}

function isAbove(card: Element, { clientX, clientY }: MouseEvent): boolean {
  const { left, right, top } = card.getBoundingClientRect()
  return top < clientY && left - GAP / 2 < clientX && clientX < right + GAP / 2
}

/** The number of cards to render. It grows step by step, so that the top of a long board appears at once. */
function useGrowing(total: number, onComplete: (complete: boolean) => void): number {
  const navigation = useNavigation()
  // After going back, all cards are needed at once to restore the scroll position.
  const [count, setCount] = useState(() => (navigation?.restoring ? Number.POSITIVE_INFINITY : firstCards()))
  const complete = count >= total
  useLayoutEffect(() => onComplete(complete), [onComplete, complete])
  useEffect(() => {
    // From now on, new cards are rendered at once.
    if (complete) return setCount(Number.POSITIVE_INFINITY)
    const rest = requestIdleCallback(() => setCount(count + MORE), { timeout: 100 })
    return () => cancelIdleCallback(rest)
  }, [complete, count])
  return count
}

function hasTag({ kind, key, refId }: VeskCard, tagIds: readonly string[], state: BoardState): boolean {
  const tagsOf = CARD_KINDS[kind].tagIds
  return !tagsOf || key === state.held?.key || shareTag(tagsOf(refId, state) ?? [], tagIds)
}

/** The key of the card that contains the open item. */
function openCardKey(id: string, { lists, held }: BoardState): string | null {
  if (held?.id === id) return held.key
  for (const [key, tasks] of lists) if (tasks.some(task => task.id === id)) return key
  return null
}
