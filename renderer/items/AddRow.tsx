import { useId } from 'react'
import { t } from '#shared/language/translate.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import type { LinePlace } from './add-line.ts'
import { useItemsPage, useItemsState } from './page-context.ts'
import type { LineHint } from './slots.ts'

interface AddRowProps {
  /** Where the new item is to stand: it gets its vesk, date or state from there. */
  slot: string
  label?: string
  group?: LinePlace['group']
}

/** The place at the end of a group where one writes the next item. */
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

/** The line that is being written, with what it will set. */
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

/** The same as the hint's text, which is what is read aloud. */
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
