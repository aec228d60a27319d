import { type ReactNode, useId } from 'react'
import { t } from '#shared/language/translate.ts'
import { tagGroups } from '#shared/records/tag.ts'
import { Choice } from '../ui/Choice.tsx'
import type { NoteViewConfig } from '../view/note-view.ts'
import {
  type Choice as Option,
  TASK_FILTERS,
  TASK_GROUPINGS,
  TASK_LAYOUTS,
  TASK_PRIORITY_FILTERS,
  TASK_RANGES,
  TASK_SORTS,
} from '../view/task-view.ts'
import { useItemsPage } from './page-context.ts'

interface ViewMenuProps {
  onOpenCalendar?: (() => void) | undefined
  /** The actions for saved views. */
  children: ReactNode
}

/** The menu for all settings of the task view. */
export function TaskViewMenu({ onOpenCalendar, children }: ViewMenuProps) {
  const { model, view, where } = useItemsPage()
  const { layout, range, group, status = 'all', priority = 'all', sort = 'schedule' } = view
  const change = model.changeTaskView
  const isKanban = layout === 'kanban'
  const groupings = isKanban
    ? (['status', 'section'] as const).map(id => TASK_GROUPINGS.find(option => option.id === id)!)
    : TASK_GROUPINGS
  return (
    <>
      <dl className="view-menu">
        <dt>{t('itemsView.layout')}</dt>
        <dd>
          <Buttons
            label={t('common.taskView')}
            options={TASK_LAYOUTS}
            value={layout}
            onChange={layout => change({ layout })}
          />
        </dd>
        {layout !== 'board' && (
          <>
            <dt>{t('itemsView.period')}</dt>
            <dd>
              <Buttons
                label={t('itemsView.dateFilter')}
                options={TASK_RANGES}
                value={range}
                onChange={range => change({ range })}
              />
            </dd>
          </>
        )}
        <VeskFilter onChange={where => change({ where })} />
        <TagFilter value={view.tag} onChange={tag => change({ tag })} />
        {layout !== 'board' && (
          <Pick
            caption={t('itemsView.groupBy')}
            options={groupings}
            value={isKanban && group !== 'section' ? 'status' : group}
            onChange={group => change({ group })}
          />
        )}
        <Pick
          caption={t('common.status')}
          label={t('itemsView.statusFilter')}
          options={TASK_FILTERS}
          value={status === 'waiting' ? 'in_progress' : status}
          help={t('states.filterHelp')}
          onChange={status => change({ status })}
        />
        <Pick
          caption={t('common.priority')}
          label={t('itemsView.priorityFilter')}
          options={TASK_PRIORITY_FILTERS}
          value={priority}
          onChange={priority => change({ priority: priority === 'all' ? undefined : priority })}
        />
        <Pick
          caption={t('itemsView.sort')}
          label={t('itemsView.taskSort')}
          options={TASK_SORTS}
          value={sort}
          onChange={sort => change({ sort })}
        />
      </dl>
      <hr />
      {model.hasVesk(where) && (
        <button type="button" data-close-panel onClick={() => model.section.edit(null)}>
          {t('itemsView.section')}
        </button>
      )}
      {onOpenCalendar && (
        <button
          type="button"
          data-close-panel
          onClick={async () => {
            if (await model.add.flush()) onOpenCalendar()
          }}
        >
          {t('itemsView.showInCalendar')}
        </button>
      )}
      {children}
    </>
  )
}

/** The same for the note view. */
export function NoteViewMenu({ children }: { children: ReactNode }) {
  const { model, noteView: view } = useItemsPage()
  const change = model.changeNoteView
  return (
    <>
      <dl className="view-menu">
        <dt>{t('itemsView.layout')}</dt>
        <dd>
          <Buttons
            label={t('common.noteView')}
            options={[
              { id: 'list', label: t('common.list') },
              { id: 'cards', label: t('itemsView.cards') },
            ]}
            value={view.layout}
            onChange={layout => change({ layout })}
          />
        </dd>
        <VeskFilter onChange={where => change({ where })} />
        <TagFilter value={view.tag} onChange={tag => change({ tag })} />
        <Pick
          caption={t('itemsView.groupBy')}
          label={t('itemsView.groupNotes')}
          options={[
            { id: 'none', label: t('common.noGrouping') },
            { id: 'vesk', label: t('common.byVesk') },
          ]}
          value={view.group === 'vesk' ? 'vesk' : 'none'}
          onChange={group => change({ group })}
        />
        <Pick
          caption={t('itemsView.sort')}
          label={t('itemsView.noteSort')}
          options={NOTE_SORTS}
          value={view.sort}
          onChange={sort => change({ sort })}
        />
      </dl>
      <hr />
      {children}
    </>
  )
}

export const NOTE_SORTS: Option<NoteViewConfig['sort']>[] = [
  { id: 'created', label: t('common.newestCreated') },
  { id: 'updated', label: t('itemsView.recentlyUpdated') },
  { id: 'title', label: t('common.title2') },
]

function VeskFilter({ onChange }: { onChange: (where: string) => void }) {
  const { model, where, workspaces } = useItemsPage()
  return (
    <Pick
      caption={t('common.vesk')}
      label={t('itemsView.filterByVesk')}
      options={[
        ...(model.whereMissing ? [{ id: where, label: t('itemsView.deletedVesk') }] : []),
        { id: 'all', label: t('common.allVesk') },
        { id: 'none', label: t('common.noVesk') },
        ...workspaces.map(({ id, name }) => ({ id, label: name })),
      ]}
      value={where}
      onChange={onChange}
    />
  )
}

interface TagFilterProps {
  value: string | undefined
  onChange: (tag: string | undefined) => void
}

function TagFilter({ value = '', onChange }: TagFilterProps) {
  const groups = tagGroups(useItemsPage().tags)
  return (
    <Pick
      caption={t('tags.title')}
      label={t('tags.filter')}
      options={[
        { id: '', label: t('tags.all') },
        ...groups.map(({ key, name }) => ({ id: key, label: name })),
      ]}
      value={value}
      onChange={key => onChange(key || undefined)}
    />
  )
}

interface OptionsProps<Id extends string> {
  options: Option<Id>[]
  value: Id
  onChange: (id: Id) => void
}

const Buttons = <Id extends string>({
  label,
  options,
  value,
  onChange,
}: OptionsProps<Id> & { label: string }) => (
  <Choice
    label={label}
    className="fill"
    options={options.map(option => ({ value: option.id, label: option.label }))}
    value={value}
    onChange={id => {
      if (id !== value) onChange(id)
    }}
  />
)

function Pick<Id extends string>({
  caption,
  label = caption,
  options,
  value,
  help,
  onChange,
}: OptionsProps<Id> & { caption: string; label?: string; help?: string }) {
  const helpId = useId()
  return (
    <>
      <dt>{caption}</dt>
      <dd>
        <select
          className="pick"
          aria-label={label}
          aria-describedby={help && helpId}
          value={value}
          onChange={choice => onChange(choice.target.value as Id)}
        >
          {options.map(option => (
            <option key={option.id} value={option.id}>
              {option.label}
            </option>
          ))}
        </select>
        {help && (
          <p className="sum" id={helpId}>
            {help}
          </p>
        )}
      </dd>
    </>
  )
}
