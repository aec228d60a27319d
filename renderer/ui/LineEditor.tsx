import { type InputHTMLAttributes, useRef } from 'react'
import { isCancel, isSubmit } from './keys.ts'
import { useHeldFocus } from './use-held-focus.ts'

interface LineEditorProps
  extends Omit<
    InputHTMLAttributes<HTMLInputElement>,
    'value' | 'onChange' | 'onSubmit' | 'onFocus' | 'onBlur'
  > {
  /** The field's accessible name. */
  label: string
  value: string
  onChange: (value: string) => void
  onSubmit: () => void
  onCancel: () => void
  /** The focus went elsewhere inside this window. Switching to another app isn't leaving the field. */
  onLeave?: () => void
}

/** One line that is edited where it stands: Enter submits, Escape cancels, and neither disturbs a Hangul syllable. */
export function LineEditor({
  label,
  value,
  onChange,
  onSubmit,
  onCancel,
  onLeave,
  className = 'field',
  ...rest
}: LineEditorProps) {
  const field = useRef<HTMLInputElement>(null)
  const focus = useHeldFocus(field)
  return (
    <input
      {...rest}
      ref={field}
      className={className}
      aria-label={label}
      value={value}
      onChange={change => onChange(change.target.value)}
      onKeyDown={press => {
        if (isSubmit(press)) {
          press.preventDefault()
          // A key still held from the button that opened the line, or from the line before, says nothing here.
          if (!press.repeat) onSubmit()
        } else if (isCancel(press)) {
          // A dialog or a pop-up around the field stays open.
          press.preventDefault()
          press.stopPropagation()
          onCancel()
        }
      }}
      onFocus={focus.onFocus}
      onBlur={() => {
        focus.onBlur()
        if (document.activeElement !== field.current) onLeave?.()
      }}
    />
  )
}
