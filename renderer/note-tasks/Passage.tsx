import { t } from '#shared/language/translate.ts'
import { Tick } from '../ui/Tick.tsx'
import type { PassageRow } from './rows.ts'

interface PassageProps {
  row: PassageRow
  /** Its position among all rows, counted from 1. */
  number: number
  busy: boolean
  /** The note has changed. Nothing can be selected, but the title can still be copied. */
  stale: boolean
  onChange: (change: Partial<PassageRow>) => void
  onOpenItem: (id: string) => void
}

/** A passage of a note, with the title for its task. */
export function Passage({ row, number, busy, stale, onChange, onOpenItem }: PassageProps) {
  const { plain, title, checked, separate, existing } = row
  return (
    <li className="passage">
      <Tick
        label={t('noteTasksPanel.addThisPassage')}
        checked={checked}
        disabled={busy || stale || (existing.length > 0 && !separate)}
        onChange={checked => onChange({ checked })}
      />
      <blockquote>{plain}</blockquote>
      <label className="passage-title">
        <span className="sum">{t('noteTasksPanel.taskTitle')}</span>
        <input
          className="field"
          aria-label={t('noteTasksPanel.extractedTaskTitle', { index: number })}
          disabled={busy}
          value={title}
          onChange={({ target }) => onChange({ title: target.value })}
        />
      </label>
      {existing.length > 0 && (
        <div className="passage-tasks">
          <span className="sum">
            {existing.some(({ exact }) => exact)
              ? t('noteTasksPanel.existingTasks')
              : t('noteTasksPanel.tasksWithTheSameText')}
          </span>
          {existing.map(task => (
            <button key={task.id} type="button" className="link" onClick={() => onOpenItem(task.id)}>
              {task.title || t('common.untitled')}
            </button>
          ))}
          <Tick
            label={t('noteTasksPanel.addAsASeparateTask')}
            checked={separate}
            disabled={busy || stale}
            onChange={separate => onChange({ separate, checked: false })}
          />
        </div>
      )}
    </li>
  )
}
