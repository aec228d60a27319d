import { useState } from 'react'

/** The text of a list with one entry per line. The stored list fills it once; later reads don't overwrite typing. */
export function useListText(stored: string[] | undefined): [string, (text: string) => void] {
  const [text, setText] = useState<string | null>(null)
  if (text === null && stored) setText(stored.join('\n'))
  return [text ?? '', setText]
}

interface ListFieldProps {
  label: string
  placeholder: string
  value: string
  disabled: boolean
  onChange: (text: string) => void
}

export const ListField = ({ label, onChange, ...field }: ListFieldProps) => (
  <label className="activity-field">
    <span className="label">{label}</span>
    <textarea
      className="field"
      rows={3}
      spellCheck={false}
      {...field}
      onChange={({ target }) => onChange(target.value)}
    />
  </label>
)
