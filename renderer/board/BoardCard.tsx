import { type DragEvent, memo, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import { holdsTasks, type VeskCard } from '#shared/records/vesk-card.ts'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import { useBoard, useBoardState } from './board-context.ts'
import type { BoardModel } from './board-model.ts'
import { CARD_KINDS } from './card-kinds.tsx'
import { usePictureActions } from './pictures/picture-context.ts'

interface BoardCardProps {
  card: VeskCard
  first: boolean
  last: boolean
  /** The open item, if it is in this card. */
  openItemId: string | null
  /** True if the open item is edited in this card. */
  editing: boolean
}

/** A card on the board, with the grip and the menu to move it. */
export const BoardCard = memo(function BoardCard({ card, first, last, openItemId, editing }: BoardCardProps) {
  const { model, workspace, deleted, tagIds } = useBoard()
  const { key, kind, refId } = card
  const dragged = useBoardState(model, state => state.dragged === key)
  const target = useBoardState(model, state => state.target === key)
  const saving = useBoardState(model, state => state.saving)
  const label =
    useBoardState(model, state => CARD_KINDS[kind].label(refId, state, workspace)) ?? t('common.note')
  const moving = useRef(false)
  const marks = `${dragged ? 'is-dragged' : ''} ${target ? 'is-target' : ''} ${editing ? 'is-editing' : ''}`
  return (
    <section className={`sheet room-sheet card is-${kind} ${marks}`}>
      <div className="card-in" data-content>
        {CARD_KINDS[kind].content({ card, openItemId, editing })}
      </div>
      {!deleted && (
        <div className="card-grip">
          <button
            type="button"
            className="icon-btn s"
            data-control="grip"
            aria-label={t('veskBoard.dragToReorderCard')}
            title={t(tagIds ? 'tags.moveDisabled' : 'veskBoard.dragToReorderYouCanAlsoUseTheMenu')}
            disabled={saving || tagIds !== null}
            draggable={!saving && !tagIds}
            onDragStart={drag => startDrag(drag, model, key)}
            onDragEnd={model.endDrag}
            onKeyDown={press => {
              const step = { ArrowUp: -1, ArrowDown: 1 }[press.key] as -1 | 1 | undefined
              if (!step) return
              press.preventDefault()
              // With a key held down, ignore repeats until the last move has finished.
              if (press.repeat && moving.current) return
              moving.current = true
              model.moveBy(key, step, 'grip').finally(() => {
                moving.current = false
              })
            }}
          >
            <b>⠿</b>
          </button>
          <Menu
            label={<b>···</b>}
            className="icon-btn s"
            ariaLabel={t('veskBoard.layoutMenu', { label })}
            disabled={saving}
          >
            {close => <CardMenu {...{ card, first, last, close }} />}
          </Menu>
        </div>
      )}
    </section>
  )
})

const CARD_DRAG = 'application/x-orvanel-card'

function startDrag(drag: DragEvent, model: BoardModel, key: string): void {
  const sheet = drag.currentTarget.closest('.card')!
  const { left, top } = sheet.getBoundingClientRect()
  drag.dataTransfer.effectAllowed = 'move'
  drag.dataTransfer.setData(CARD_DRAG, key)
  drag.dataTransfer.setDragImage(sheet, drag.clientX - left, drag.clientY - top)
  // Deferred, so that the browser makes the drag image before the card is faded.
  setTimeout(() => model.set({ dragged: key }))
}

interface CardMenuProps {
  card: VeskCard
  first: boolean
  last: boolean
  close: () => void
}

function CardMenu({ card, first, last, close }: CardMenuProps) {
  const { model, workspace, tagIds } = useBoard()
  const { key, kind, refId } = card
  const state = useBoardState(model, state => state)
  const pictures = usePictureActions()
  const { label, menu } = CARD_KINDS[kind]
  // Without a label, the board hasn't read yet what the card shows.
  const own = (label(refId, state, workspace) !== undefined && menu?.(card, state, model, pictures)) || []
  const item = (label: string, onSelect: () => unknown, disabled = false, className = '') => (
    <MenuItem key={label} close={close} onSelect={onSelect} disabled={disabled} className={className}>
      {label}
    </MenuItem>
  )
  return (
    <>
      {item(t('common.moveUp'), () => model.moveBy(key, -1), first || tagIds !== null)}
      {item(t('common.moveDown'), () => model.moveBy(key, 1), last || tagIds !== null)}
      {holdsTasks(kind) &&
        item(t(state.folded.has(key) ? 'veskBoard.expand' : 'veskBoard.collapse'), () => model.collapse(key))}
      {own.length > 0 && <hr />}
      {own.map(([label, onSelect, className]) => item(label, onSelect, false, className))}
    </>
  )
}
