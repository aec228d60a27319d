import { Fragment } from 'react'
import { t } from '#shared/language/translate.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { accountOf, sourceName, TASK_COLOR } from '../entries/labels.ts'
import { shownCalendars } from '../model/state.ts'
import type { PageProps } from '../page-props.ts'
import { GoogleAccounts } from './GoogleAccounts.tsx'
import { MiniMonth } from './MiniMonth.tsx'
import { SourceTick } from './SourceTick.tsx'
import './sidebar.css'

interface CalendarSidebarProps extends PageProps {
  workspaces: WorkspaceView[]
  today: string
}

/** The page's part of the sidebar: a small month, the settings for tasks, and the calendars by account. */
export function CalendarSidebar({ model, state, workspaces, today }: CalendarSidebarProps) {
  const { date, view, showTasks, tasksOnly, taskWhere, accounts, accountAction, busy } = state
  return (
    <div className="cal-side">
      <MiniMonth date={date} today={today} marksWeek={view === 'week'} onPick={model.switchDate} />
      <SourceTick
        label={t('calendarView.orvanelTasks')}
        color={TASK_COLOR}
        checked={showTasks || tasksOnly}
        disabled={tasksOnly}
        onChange={checked => model.set({ showTasks: checked })}
      />
      <select
        className="pick bare"
        aria-label={t('calendarView.taskVesk')}
        value={taskWhere}
        onChange={({ target }) => model.set({ taskWhere: target.value })}
      >
        <option value="all">{t('common.allVesk')}</option>
        <option value="none">{t('common.noVesk')}</option>
        {workspaces.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <SourceTick
        label={t('calendarView.tasksOnly')}
        color="var(--ink-3)"
        checked={tasksOnly}
        onChange={checked => model.set({ tasksOnly: checked })}
      />
      <Calendars model={model} state={state} />
      <GoogleAccounts
        accounts={accounts}
        accountAction={accountAction}
        busy={busy}
        actions={model.accounts}
      />
    </div>
  )
}

function Calendars({ model, state }: PageProps) {
  const { accounts, sources, tasksOnly, busy, accountAction, editor } = state
  const shown = shownCalendars(state)
  const byAccount = Map.groupBy(sources, accountOf)
  return accounts
    .filter(({ id }) => byAccount.has(id))
    .map(({ id, email }) => (
      <Fragment key={id}>
        {email && <h2 className="cut">{email}</h2>}
        {byAccount.get(id)!.map(source => {
          const name = sourceName(source, accounts)
          return (
            <SourceTick
              key={source.id}
              label={source.title}
              color={source.color}
              title={source.writable ? name : t('calendarView.readOnly', { source: name })}
              checked={shown.includes(source.id)}
              disabled={tasksOnly || busy || accountAction !== null || editor?.dirty}
              onChange={checked => model.showCalendar(source.id, checked)}
            />
          )
        })}
      </Fragment>
    ))
}
