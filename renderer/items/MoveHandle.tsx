import { useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { stateOf } from '#shared/records/task-state.ts'
import { MenuPanel } from '../ui/Menu.tsx'
import { stateChoices } from '../view/kanban.ts'
import { taskLabel } from '../view/notes.ts'
import { RECUR_LOCKED, stateRefKey, statusLocked } from '../view/vocabulary.ts'
import { startDrag } from './ItemRow.tsx'
import { useItemsPage } from './page-context.ts'

/** Moves a kanban task to another column: by dragging its grip, or by a menu of the columns. */
export function MoveHandle({ item }: { item: ItemSummary }) {
  const { model, view } = useItemsPage()
  const bySection = view.group === 'section'
  const title = taskLabel(item)
  const locked = !bySection && statusLocked(item)
  const hint = bySection ? t('itemsView.dragSectionHint') : t('itemsView.dragStatusHint')
  return (
    <span className="handle">
      <button
        type="button"
        className="grip"
        draggable={!locked}
        tabIndex={-1}
        aria-label={t(bySection ? 'itemsView.dragSection' : 'itemsView.dragStatus', { title })}
        title={locked ? RECUR_LOCKED : hint}
        onDragStart={event => startDrag(event, item, model.rowActions)}
      >
        ⠿
      </button>
      <MenuPanel
        label="···"
        className="dots"
        ariaLabel={t(bySection ? 'itemsView.menuSection' : 'itemsView.menuStatus', { title })}
        panelLabel={t(bySection ? 'itemsView.changeSection' : 'itemsView.changeStatus')}
      >
        {close =>
          bySection ? <Sections item={item} close={close} /> : <Statuses item={item} close={close} />
        }
      </MenuPanel>
    </span>
  )
}

interface PlacesProps {
  item: ItemSummary
  close: () => void
}

function Sections({ item, close }: PlacesProps) {
  const { model, sections } = useItemsPage()
  const own = sections.filter(({ workspaceId }) => workspaceId === item.workspaceId)
  const current = own.some(({ id }) => id === item.sectionId) ? item.sectionId : null
  return (
    <Places
      label={t('itemsView.changeSection')}
      places={[
        { id: null, label: t('common.unclassified') },
        ...own.map(({ id, name }) => ({ id, label: name })),
      ]}
      current={current}
      onPick={id => {
        close()
        model.moves.setSection(item, id)
      }}
    />
  )
}

function Statuses({ item, close }: PlacesProps) {
  const { model, workspaces, states } = useItemsPage()
  const workspace = workspaces.find(({ id }) => id === item.workspaceId)
  const locked = statusLocked(item)
  return (
    <>
      <Places
        label={t('itemsView.changeStatus')}
        places={stateChoices(workspace, states).map(({ id, label }) => ({
          id,
          label,
          disabled: locked && id !== 'done',
        }))}
        current={stateRefKey(stateOf(item, states))}
        onPick={id => {
          close()
          model.moves.setStatus(item, id)
        }}
      />
      {locked && <p className="sum">{RECUR_LOCKED}</p>}
    </>
  )
}

interface PlaceListProps<Id> {
  label: string
  places: { id: Id; label: string; disabled?: boolean }[]
  current: Id
  onPick: (id: Id) => void
}

function Places<Id extends string | null>({ label, places, current, onPick }: PlaceListProps<Id>) {
  const list = useRef<HTMLFieldSetElement>(null)
  return (
    <fieldset
      ref={list}
      className="places"
      aria-label={label}
      onKeyDown={press => {
        const step = { ArrowDown: 1, ArrowUp: -1 }[press.key]
        if (!step) return
        press.preventDefault()
        const buttons = [...list.current!.querySelectorAll<HTMLElement>('button:enabled')]
        const at = buttons.indexOf(document.activeElement as HTMLElement)
        buttons.at((at + step) % buttons.length)?.focus()
      }}
    >
      {places.map(place => (
        <button
          type="button"
          key={place.id}
          aria-pressed={place.id === current}
          disabled={place.disabled}
          onClick={() => onPick(place.id)}
        >
          {place.label}
        </button>
      ))}
    </fieldset>
  )
}
