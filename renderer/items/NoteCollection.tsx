import { t } from '#shared/language/translate.ts'
import type { ListGroup } from '../view/task-groups.ts'
import { AddRow } from './AddRow.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'
import { Rows } from './Rows.tsx'

interface NoteCollectionProps {
  groups: ListGroup[]
  layout: 'list' | 'cards'
}

/** The notes, as rows or as cards. */
export function NoteCollection({ groups, layout }: NoteCollectionProps) {
  let before = 0
  return (
    <div className={layout === 'cards' ? 'ncards' : 'list notes'}>
      {groups.map((group, index) => {
        const above = before
        before += group.items.length
        return <NoteGroup key={group.id} group={group} index={index} before={above} />
      })}
      {before === 0 && <p className="empty">{t('itemsView.noNotesToShow')}</p>}
      {groups.length === 0 && <AddRow slot="note" label={t('common.note2')} />}
    </div>
  )
}

function NoteGroup({ group, index, before }: { group: ListGroup; index: number; before: number }) {
  const { id, label, items } = group
  const { model } = useItemsPage()
  const writing = useItemsState(model, ({ adding }) => adding?.at.slot === id)
  const folded = label !== null && items.length === 0 && !writing
  return (
    <section aria-label={label ?? undefined} className={folded ? 'is-empty' : undefined}>
      {label !== null && (
        <h2>
          <span>{label}</span> <span className="count">{items.length}</span>
        </h2>
      )}
      {items.length > 0 && (
        <div className="notes-in">
          <Rows items={items} before={before} />
        </div>
      )}
      <AddRow slot={id} label={t('common.note2')} group={{ label, index }} />
    </section>
  )
}
