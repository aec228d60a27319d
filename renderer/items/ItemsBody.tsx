import { useMemo } from 'react'
import { t } from '#shared/language/translate.ts'
import { CatalogNotice } from '../catalog/CatalogNotice.tsx'
import { useCatalog } from '../catalog/catalog.ts'
import { Notice } from '../ui/Notice.tsx'
import { noteGroups } from '../view/notes.ts'
import { noteShown, taskShown } from '../view/shown.ts'
import { type ListGroup, listGroups } from '../view/task-groups.ts'
import type { LinePlace } from './add-line.ts'
import { DateBoard, SectionKanban, StatusKanban } from './boards.tsx'
import { GroupList } from './GroupList.tsx'
import { NoteCollection } from './NoteCollection.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'
import { SectionNameForm } from './SectionNameForm.tsx'
import { useRowFocus } from './use-row-focus.ts'

/** The page's notices and errors, then its items. */
export function ItemsBody({ loaded, notice }: { loaded: boolean; notice: string | null }) {
  const { model, kind, embedded, view, where, scopeMismatch, openItemId, body } = useItemsPage()
  const catalog = useCatalog()
  const ownNotice = useItemsState(model, state => state.notice)
  const error = useItemsState(model, state => state.error)
  const loadError = useItemsState(model, state => state.loadError)
  const shown = useShown(loaded)
  useRowFocus(body, shown)
  const items = useItemsState(model, state => state.items)

  // An open add field can block leaving, so it stays visible.
  const hidden = !useItemsState(model, ({ adding }) => adding !== null) && !catalog.ready

  const isTask = kind === 'task'
  const openKind = items.find(({ id }) => id === openItemId)?.kind ?? kind
  const openHidden =
    loaded && openItemId !== null && openKind === kind && !shown.some(({ id }) => id === openItemId)
  const chooseVesk = isTask && view.layout === 'list' && view.group === 'section' && where === 'all'

  return (
    <>
      <div className="items-notices">
        <CatalogNotice catalog={catalog} />
        {!embedded && model.whereMissing && <Notice>{t('itemsView.thisViewsVeskWasDeleted')}</Notice>}
        {scopeMismatch && <Notice>{t('itemsView.theVeskScopeOfThisViewHasChanged')}</Notice>}
        <SectionNameForm />
        {chooseVesk && <p className="sum">{t('itemsView.selectAVeskToAddASection')}</p>}
        {(notice ?? ownNotice) && <Notice>{notice ?? ownNotice}</Notice>}
        {openHidden && (
          <Notice>
            {t(
              isTask
                ? 'itemsView.theOpenTaskIsOutsideTheCurrentFilter'
                : 'itemsView.theOpenNoteIsOutsideTheCurrentFilter',
            )}
          </Notice>
        )}
      </div>
      <div className="items-results" hidden={hidden} inert={hidden}>
        {loaded && (isTask ? <Tasks shown={shown} /> : <Notes shown={shown} />)}
      </div>
      <div className="items-errors">
        {error && <Notice wrong>{error}</Notice>}
        {loadError && (
          <Notice wrong>
            {loadError}
            <button type="button" className="link" onClick={model.refresh}>
              {t('catalog.retry')}
            </button>
          </Notice>
        )}
      </div>
    </>
  )
}

type Shown = ReturnType<typeof useShown>

function useShown(loaded: boolean) {
  const { model, kind, view, noteView, where, states, tags, today, scopeMismatch } = useItemsPage()
  const items = useItemsState(model, state => state.items)
  return useMemo(() => {
    if (!loaded || scopeMismatch) return []
    return kind === 'task'
      ? taskShown(items, view, today, where, states, tags)
      : noteShown(items, noteView, where, tags)
  }, [loaded, scopeMismatch, kind, items, view, noteView, where, states, tags, today])
}

function Tasks({ shown }: { shown: Shown }) {
  const { view, where, workspaces, sections, states, today } = useItemsPage()
  const { layout, group, sort } = view
  const grouping = layout === 'kanban' && group !== 'section' ? 'status' : group
  const groups = useMemo(
    () =>
      layout === 'board' ? [] : listGroups(shown, grouping, workspaces, today, sections, where, sort, states),
    [shown, layout, grouping, workspaces, today, sections, where, sort, states],
  )
  const withLine = useLineGroup(groups)
  if (layout === 'board') return <DateBoard shown={shown} />
  if (layout === 'list') return <GroupList groups={withLine} />
  return grouping === 'section' ? <SectionKanban groups={withLine} /> : <StatusKanban groups={withLine} />
}

function Notes({ shown }: { shown: Shown }) {
  const { noteView, where, workspaces } = useItemsPage()
  const groups = useMemo(
    () => noteGroups(shown, noteView, workspaces, where),
    [shown, noteView, workspaces, where],
  )
  return <NoteCollection groups={useLineGroup(groups)} layout={noteView.layout} />
}

/**
 * Keeps the group with the open add field in its place, even if the group is empty or deleted by now. A hidden field
 * could neither be saved nor cancelled, but would still block leaving the page.
 */
function useLineGroup(groups: ListGroup[]): ListGroup[] {
  const line = useItemsState(useItemsPage().model, ({ adding }) => adding?.at ?? null)
  return useMemo(() => withLineGroup(groups, line), [groups, line])
}

function withLineGroup(groups: ListGroup[], line: LinePlace | null): ListGroup[] {
  if (!line || line.slot === 'head' || groups.some(({ id }) => id === line.slot)) return groups
  const { label = null, index = 0 } = line.group ?? {}
  return groups.toSpliced(index, 0, { id: line.slot, label, items: [] })
}
