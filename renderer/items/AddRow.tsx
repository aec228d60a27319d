import { useId } from 'react'
import { t } from '#shared/language/translate.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import type { LinePlace } from './add-line.ts'
import { useItemsPage, useItemsState } from './page-context.ts'
import type { LineHint } from './slots.ts'

interface AddRowProps {
  /** The id of the group or column. It decides the new item's vesk, date or state. */
  slot: string
  label?: string
  group?: LinePlace['group']
}

/** The button at the end of a group that opens an add field there, or that open field. */
export function AddRow({ slot, label = t('itemsView.addHere'), group }: AddRowProps) {
  const { model, canAdd } = useItemsPage()
  const open = useItemsState(model, ({ adding }) => adding?.at.slot === slot)
  if (slot === 'kanban:in_progress') return <p className="add-hint">{t('states.chooseVesk')}</p>
  if (!canAdd) return null
  if (open) return <AddField />
  return (
    <button type="button" className="add" onClick={() => model.add.open({ slot, ...(group && { group }) })}>
      {label}
    </button>
  )
}

/** The open add field, with a hint of the fields recognised in its text. */
export function AddField({ className = 'addline' }: { className?: string }) {
  const { model, kind } = useItemsPage()
  const line = useItemsState(model, state => state.adding)
  const hintId = useId()
  if (!line) return null
  const hint = model.add.hint(line)
  const isTask = kind === 'task'
  return (
    <div className={className}>
      <LineEditor
        autoFocus
        data-field="add"
        label={t(isTask ? 'itemsView.addTask' : 'itemsView.addNote')}
        placeholder={t(isTask ? 'itemsView.taskTitleTomorrowAt3pm' : 'common.inOneLine')}
        aria-describedby={hint ? hintId : undefined}
        value={line.text}
        onChange={text => model.add.type(text)}
        onSubmit={() => model.add.submit(false)}
        onCancel={() => model.add.cancel()}
        onLeave={() => model.add.leave()}
      />
      {hint && (
        <p className="hint" id={hintId}>
          {className === 'quick' && hint.parts.length > 0 ? <Chips hint={hint} /> : hint.text}
        </p>
      )}
    </div>
  )
}

const icons = { day: 'calendar', time: 'clock', repeat: 'repeat' } as const

/** The hint as chips. Screen readers get its text instead. */
const Chips = ({ hint: { text, parts, outside } }: { hint: LineHint }) => (
  <>
    <span className="hide">{text}</span>
    <span className="chips" aria-hidden>
      →
      {parts.map(({ kind, label }) => (
        <span key={`${kind} ${label}`} className="chip">
          <Icon name={icons[kind]} />
          {label}
        </span>
      ))}
      {outside && t('itemsView.outsideTheCurrentFilter')}
    </span>
  </>
)
