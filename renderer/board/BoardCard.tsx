import { type DragEvent, memo, type ReactNode, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { VeskCard } from '#shared/records/vesk-card.ts'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import { noteLabel } from '../view/notes.ts'
import { useBoard, useBoardState } from './board-context.ts'
import type { BoardModel, BoardState } from './board-model.ts'
import { byId } from './by-id.ts'
import { CardContent } from './CardContent.tsx'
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
  const name = useBoardState(model, state => cardLabel(card, state))
  const label = name ?? workspace.resources.find(({ id }) => id === refId)?.label ?? t('common.note')
  const moving = useRef(false)
  const marks = `${dragged ? 'is-dragged' : ''} ${target ? 'is-target' : ''} ${editing ? 'is-editing' : ''}`
  return (
    <section className={`sheet room-sheet card is-${kind} ${marks}`}>
      <div className="card-in" data-content>
        <CardContent card={card} openItemId={openItemId} editing={editing} />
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
  const { model, tagIds } = useBoard()
  const { key, kind, refId } = card
  const folded = useBoardState(model, state => state.folded.has(key))
  const section = useBoardState(model, ({ sections }) => byId(sections, refId))
  const image = useBoardState(model, ({ images }) => byId(images, refId))
  const pictures = usePictureActions()
  const item = (label: ReactNode, onSelect: () => void, disabled = false, className = '') => (
    <MenuItem close={close} onSelect={onSelect} disabled={disabled} className={className}>
      {label}
    </MenuItem>
  )
  return (
    <>
      {item(t('common.moveUp'), () => model.moveBy(key, -1), first || tagIds !== null)}
      {item(t('common.moveDown'), () => model.moveBy(key, 1), last || tagIds !== null)}
      {(kind === 'tasks' || kind === 'section') &&
        item(t(folded ? 'veskBoard.expand' : 'veskBoard.collapse'), () => model.collapse(key))}
      {kind !== 'tasks' && <hr />}
      {kind === 'section' && section && (
        <>
          {item(t('common.rename'), () => model.rename.start(section))}
          {item(t('veskBoard.removeSection'), () => model.askToDeleteSection(section), false, 'late')}
        </>
      )}
      {(kind === 'task_view' || kind === 'note_view') &&
        item(t('veskBoard.detachView'), () => model.detach(card))}
      {kind === 'file' && item(t('veskBoard.detachImage'), () => model.detach(card))}
      {kind === 'image' && image && (
        <>
          {item(t('veskBoard.preview'), () => pictures.openPreview(image.id))}
          {item(t('images.saveOriginal'), () => pictures.saveImage(image.id))}
          {item(t('veskBoard.moveToTrash'), () => pictures.binImage(image.id), false, 'late')}
        </>
      )}
      {kind === 'note' && item(t('veskBoard.moveToTrash'), () => model.binNote(refId!), false, 'late')}
    </>
  )
}

/** The card's accessible name, if its content has none. */
function cardLabel({ kind, refId }: VeskCard, state: BoardState): string | undefined {
  if (kind === 'tasks') return t('veskBoard.tasks')
  if (kind === 'section') return byId(state.sections, refId)?.name
  if (kind === 'image') return byId(state.images, refId)?.name
  if (kind === 'task_view') return byId(state.taskViews, refId)?.name
  if (kind === 'note_view') return byId(state.noteViews, refId)?.name
  const note = byId(state.items, refId)
  return note && noteLabel(note)
}
