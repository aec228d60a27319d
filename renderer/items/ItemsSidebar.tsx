import type { ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Group } from '#shared/records/group.ts'
import { refreshCatalog } from '../catalog/catalog.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import { NOTE_PRESETS, notePlaceView, TASK_PRESETS, taskPlaceView } from '../view/places.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import type { Counts } from './counts.ts'
import { type CountBadge, NavRow, NavSection } from './NavSection.tsx'
import { useItemsPage } from './page-context.ts'
import { TagNavigation } from './TagNavigation.tsx'

interface ItemsSidebarProps {
  groups: Group[]
  noteView: NoteViewConfig
  /** Null until the lists are loaded. */
  counts: Counts | null
  /** The key of the selected entry; null if there is none, or if a saved view is selected. */
  place: string | null
  /** Deselects the saved view. */
  onPicked: () => void
  savedViews: ReactNode
}

/** An entry of the sidebar: the view that it opens for tasks, and for notes. */
interface Place {
  task: (view: TaskViewConfig) => TaskViewConfig
  note: (view: NoteViewConfig) => NoteViewConfig
}

/** The items page's part of the sidebar: its entries with their counts. */
export function ItemsSidebar({ groups, noteView, counts, place, onPicked, savedViews }: ItemsSidebarProps) {
  const { model, kind, view, workspaces, tags } = useItemsPage()
  const isTask = kind === 'task'

  const countOf = ({ task, note }: Place): CountBadge | null =>
    counts && (isTask ? counts.task(task(view)) : counts.note(note(noteView)))

  const go = ({ task, note }: Place) =>
    model.choose(() => {
      onPicked()
      if (isTask) model.applyTaskView(task(model.host.view))
      else model.applyNoteView(note(model.host.noteView))
    })

  const row = (key: string, label: string, to: Place, { counted = true, inset = false } = {}) => (
    <NavRow
      key={key}
      label={label}
      count={counted ? countOf(to) : null}
      selected={place === key}
      className={inset ? 'inset' : ''}
      onSelect={() => go(to)}
    />
  )
  const veskRow = (id: string, label: string, inset = false) =>
    row(
      `vesk:${id}`,
      label,
      { task: now => taskPlaceView(now, id), note: now => notePlaceView(now, id) },
      { inset },
    )
  const tagged = (key: string): Place => ({
    task: now => ({ ...taskPlaceView(now, 'all'), tag: key }),
    note: now => ({ ...notePlaceView(now, 'all'), tag: key }),
  })

  const presets = isTask
    ? TASK_PRESETS.map(({ id, label, range, priority }) =>
        row(`preset:${id}`, label, {
          task: now => taskPlaceView(now, 'all', range, priority),
          note: now => now,
        }),
      )
    : NOTE_PRESETS.map(({ id, label, category, sort }) =>
        row(
          `preset:${id}`,
          label,
          { task: now => now, note: now => notePlaceView(now, 'all', category, sort) },
          { counted: id !== 'updated' },
        ),
      )
  const inGroup = (id: string) => workspaces.filter(vesk => vesk.groupId === id)
  const ungrouped = workspaces.filter(vesk => !groups.some(({ id }) => id === vesk.groupId))

  return (
    <>
      <NavSection title={t('itemsView.defaultViews')}>{presets}</NavSection>
      {savedViews}
      <TagNavigation
        guard={model.tagGuard}
        tags={tags}
        selected={isTask ? view.tag : noteView.tag}
        count={key => countOf(tagged(key))}
        onSelect={key => go(tagged(key))}
        onChanged={async () => {
          await refreshCatalog()
          await model.refresh()
        }}
      />
      <NavSection title={t(isTask ? 'itemsView.tasksByVesk' : 'itemsView.notesByVesk')}>
        {groups.map(({ id, name }) => (
          <li key={id}>
            <p className="side-row is-group" aria-hidden>
              <span className="cut">{name}</span>
            </p>
            <ul aria-label={name}>{inGroup(id).map(vesk => veskRow(vesk.id, vesk.name, true))}</ul>
          </li>
        ))}
        {ungrouped.map(vesk => veskRow(vesk.id, vesk.name))}
        {veskRow('none', t('common.noVesk'))}
      </NavSection>
    </>
  )
}
