import { type ReactNode, useMemo } from 'react'
import { createPortal } from 'react-dom'
import { t } from '#shared/language/translate.ts'
import type { Group } from '#shared/records/group.ts'
import type { SavedView } from '#shared/records/saved-view.ts'
import { useCatalog } from '../catalog/catalog.ts'
import { useVisitState } from '../navigation/navigation.ts'
import { Icon } from '../ui/Icon.tsx'
import { MenuPanel } from '../ui/Menu.tsx'
import { type NoteViewConfig, noteViewFingerprint, visibleNoteView } from '../view/note-view.ts'
import { notePlace, taskPlace } from '../view/places.ts'
import { type TaskViewConfig, taskViewFingerprint } from '../view/task-view.ts'
import { AddField } from './AddRow.tsx'
import { type Counts, createCounts } from './counts.ts'
import { ItemsSidebar } from './ItemsSidebar.tsx'
import type { CountBadge } from './NavSection.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'
import { SavedViewActions, SavedViewForm, SavedViewList, SavedViewMark } from './SavedViews.tsx'
import { noteSummary, placeTitle, taskSummary, whereLabel } from './titles.ts'
import { type SavedViews, type SavedViewsInput, useSavedViews } from './use-saved-views.ts'
import { NoteViewMenu, TaskViewMenu } from './ViewMenu.tsx'

interface FrameProps {
  groups: Group[]
  loaded: boolean
  navigationTarget: HTMLElement | null | undefined
  onOpenCalendar?: (() => void) | undefined
  /** The items. */
  children: ReactNode
}

export function TaskFrame(props: FrameProps) {
  const { model, view, where, workspaces, tags } = useItemsPage()
  const counts = useCounts(props.loaded)
  const blocked = view.tag
    ? t('tags.saveBlocked')
    : view.priority
      ? t('savedViews.priorityConditionsCannotBeSavedYet')
      : null
  const saved = useSavedViewsOfPage<TaskViewConfig>({
    kind: 'task',
    store: orvanel.taskViews,
    compareKey: taskViewFingerprint,
    saveBlocked: blocked,
    view,
    onView: config => model.applyTaskView(config),
  })
  return (
    <Frame
      {...props}
      saved={saved}
      counts={counts}
      place={taskPlace(view)}
      count={counts?.task(view) ?? null}
      countSaved={config => counts?.task(config) ?? null}
      summary={taskSummary(view, whereLabel(where, workspaces), tags)}
      menu={
        <TaskViewMenu onOpenCalendar={props.onOpenCalendar}>
          <SavedViewActions saved={saved} />
        </TaskViewMenu>
      }
    />
  )
}

export function NoteFrame(props: FrameProps) {
  const { model, noteView, where, workspaces, tags } = useItemsPage()
  const counts = useCounts(props.loaded)
  const saved = useSavedViewsOfPage<NoteViewConfig>({
    kind: 'note',
    store: orvanel.noteViews,
    compareKey: noteViewFingerprint,
    saveBlocked: noteView.tag ? t('tags.saveBlocked') : null,
    view: noteView,
    onView: config => model.applyNoteView(visibleNoteView(config)),
  })
  return (
    <Frame
      {...props}
      saved={saved}
      counts={counts}
      place={notePlace(noteView)}
      count={counts?.note(noteView) ?? null}
      countSaved={config => counts?.note(config) ?? null}
      summary={noteSummary(noteView, whereLabel(where, workspaces), tags)}
      menu={
        <NoteViewMenu>
          <SavedViewActions saved={saved} />
        </NoteViewMenu>
      }
    />
  )
}

interface PageFrameProps<Config> extends FrameProps {
  saved: SavedViews<Config>
  counts: Counts | null
  /** The entry of the sidebar that the view matches. */
  place: string | null
  count: CountBadge | null
  countSaved: (config: Config) => CountBadge | null
  summary: string
  menu: ReactNode
}

/** The page's head with its add field, and its part of the sidebar. */
function Frame<Config>(props: PageFrameProps<Config>) {
  const { groups, loaded, navigationTarget, saved, counts, count, countSaved, summary, menu } = props
  const { model, kind, workspaces, tags, canAdd, body, noteView } = useItemsPage()
  const { ready } = useCatalog()
  const writing = useItemsState(model, ({ adding }) => adding?.at.slot === 'head')
  const place = saved.seen ? null : props.place
  const isTask = kind === 'task'

  const sidebar = (
    <div hidden={!ready} inert={!ready}>
      <ItemsSidebar
        groups={groups}
        noteView={noteView}
        counts={counts}
        place={place}
        onPicked={saved.forget}
        savedViews={<SavedViewList saved={saved} count={countSaved} />}
      />
    </div>
  )
  return (
    <>
      <header className="head" inert={!ready}>
        <h1>{saved.seen?.name ?? placeTitle(place, kind, workspaces, tags)}</h1>
        <SavedViewMark saved={saved} />
        {ready && count && (
          <span className="count" title={count.label}>
            <span aria-hidden>{count.value}</span>
            <span className="hide">{count.label}</span>
          </span>
        )}
        <span className="grow" />
        <MenuPanel
          className="btn bare"
          panelLabel={t('itemsView.viewOptions')}
          label={
            <>
              {t('itemsView.view')}
              <Icon name="down" className="s14" />
            </>
          }
        >
          {() => menu}
        </MenuPanel>
        {canAdd && (
          <button
            type="button"
            className="btn is-add"
            // It has its place from the start, or the first click would hit the menu beside it.
            style={{ visibility: loaded ? undefined : 'hidden' }}
            data-click-through
            onClick={() => model.add.openHead()}
          >
            {t(isTask ? 'itemsView.addTaskButton' : 'itemsView.writeNote')}
          </button>
        )}
      </header>
      <p className="sum">{ready ? summary : t('catalog.loading')}</p>
      <div className="items-body" ref={body}>
        {navigationTarget === undefined
          ? sidebar
          : navigationTarget && createPortal(sidebar, navigationTarget)}
        <SavedViewForm saved={saved} />
        {writing && <AddField className="quick" />}
        {props.children}
      </div>
    </>
  )
}

function useCounts(loaded: boolean): Counts | null {
  const { model, states, tags, today } = useItemsPage()
  const items = useItemsState(model, state => state.items)
  return useMemo(
    () => (loaded ? createCounts({ items, states, tags, today }) : null),
    [loaded, items, states, tags, today],
  )
}

type OfPage = 'beforeSwitch' | 'beforePick' | 'uncover' | 'onFlushReady' | 'seen' | 'onSeen' | 'focusName'

/** The saved views, connected to this page. */
function useSavedViewsOfPage<Config>(input: Omit<SavedViewsInput<Config>, OfPage>) {
  const { model } = useItemsPage()
  const [seen, setSeen] = useVisitState<SavedView<Config> | null>(`savedView:${input.kind}`, null)
  return useSavedViews({
    ...input,
    onView: config => {
      model.add.close()
      input.onView(config)
    },
    beforeSwitch: () => model.mayContinue(model.add.flush),
    beforePick: () => model.mayContinue(model.flush),
    uncover: model.uncover,
    onFlushReady: model.registerSavedViews,
    seen,
    onSeen: setSeen,
    focusName: () => model.deps.focus('view'),
  })
}
