import { useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import { useRefocus } from '../ui/use-refocus.ts'
import type { ListName, Lists } from './use-lists.ts'

interface ListFormProps {
  lists: Lists
  fields: { name: ListName; label: string; placeholder: string }[]
  saveLabel: string
  disabled: boolean
}

/** Lists with one entry per line, which are saved together. */
export function ListForm({ lists, fields, saveLabel, disabled }: ListFormProps) {
  const names = fields.map(({ name }) => name)
  const unsaved = lists.isUnsaved(...names)
  const form = useRef<HTMLDivElement>(null)
  const refocus = useRefocus()
  return (
    <div ref={form} className={`activity-lists ${unsaved ? 'is-unsaved' : ''}`}>
      <div className="activity-fields">
        {fields.map(({ name, label, placeholder }) => (
          <label key={name} className="activity-field">
            <span className="label">{label}</span>
            <textarea
              className="field"
              rows={3}
              spellCheck={false}
              placeholder={placeholder}
              value={lists.texts[name]}
              disabled={disabled}
              onChange={({ target }) => lists.type(name, target.value)}
            />
          </label>
        ))}
      </div>
      <div className="activity-controls">
        <button type="button" className="btn" disabled={disabled} onClick={() => lists.save(names)}>
          {saveLabel}
        </button>
        {unsaved && (
          <button
            type="button"
            className="btn bare"
            disabled={disabled}
            onClick={() => {
              refocus(() => form.current?.querySelector('textarea'))
              lists.cancel(names)
            }}
          >
            {t('common.cancel')}
          </button>
        )}
      </div>
    </div>
  )
}
