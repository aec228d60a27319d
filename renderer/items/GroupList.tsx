import type { DragEvent } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Section } from '#shared/records/section.ts'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import type { ListGroup } from '../view/task-groups.ts'
import { AddRow } from './AddRow.tsx'
import { useItemsPage } from './page-context.ts'
import { Rows } from './Rows.tsx'

const NO_TASKS: ListGroup[] = [{ id: 'list', label: null, items: [] }]

/** The tasks of a list by group, each group with an add field at its end. */
export function GroupList({ groups }: { groups: ListGroup[] }) {
  const isEmpty = groups.every(({ id, items }) => id === 'list' && items.length === 0)
  let before = 0
  return (
    <div className="list">
      {isEmpty && <p className="empty">{t('itemsView.noTasksToShow')}</p>}
      {/* The add field must not be remounted when the first task appears: that would abort IME composition. */}
      {(isEmpty ? NO_TASKS : groups).map((group, index) => {
        const above = before
        before += group.items.length
        return <Group key={group.id} group={group} index={index} before={above} />
      })}
    </div>
  )
}

interface GroupProps {
  group: ListGroup
  index: number
  before?: number
  className?: string
  /** The handlers that make it a drop target. */
  target?: { onDragOver: (event: DragEvent) => void; onDrop: (event: DragEvent) => void }
}

export function Group({ group, index, before = 0, className, target }: GroupProps) {
  const { embedded } = useItemsPage()
  const { id, label, items, section, status } = group
  return (
    <section aria-label={label ?? undefined} className={className} {...target}>
      {label !== null && (
        <h2 className={id === 'period:today' ? 'is-today' : undefined}>
          <span>{label}</span> <span className="count">{items.length}</span>
          {section && !embedded && <SectionMenu section={section} />}
        </h2>
      )}
      <Rows items={items} before={before} />
      {status !== 'done' && (
        <AddRow
          slot={id}
          label={t(label === null ? 'itemsView.task' : 'itemsView.addHere')}
          group={{ label, index }}
        />
      )}
    </section>
  )
}

function SectionMenu({ section }: { section: Section }) {
  const { section: form } = useItemsPage().model
  const siblings = form.siblings(section)
  return (
    <Menu label="···" className="dots" ariaLabel={t('itemsView.manageSection', { name: section.name })}>
      {close => (
        <>
          <MenuItem close={close} onSelect={() => form.edit(section)}>
            {t('common.rename')}
          </MenuItem>
          <MenuItem
            close={close}
            disabled={siblings[0]?.id === section.id}
            onSelect={() => form.move(section, -1)}
          >
            {t('common.moveUp')}
          </MenuItem>
          <MenuItem
            close={close}
            disabled={siblings.at(-1)?.id === section.id}
            onSelect={() => form.move(section, 1)}
          >
            {t('common.moveDown')}
          </MenuItem>
          <hr className="menu-separator" />
          <MenuItem close={close} onSelect={() => form.remove(section)}>
            {t('itemsView.deleteSectionKeepTasks')}
          </MenuItem>
        </>
      )}
    </Menu>
  )
}
