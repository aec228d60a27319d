import { type InputHTMLAttributes, useEffect, useState } from 'react'
import { isUsableDay, withCentury } from '../view/days.ts'
import { isSubmit } from './keys.ts'

interface DateFieldProps
  extends Omit<InputHTMLAttributes<HTMLInputElement>, 'type' | 'value' | 'onChange' | 'onBlur'> {
  /** Whether it has a time as well. */
  timed?: boolean
  value: string
  /** Called with '' while the typed date is incomplete. */
  onChange: (value: string) => void
  /** Called when the user moves elsewhere in this window, but not when the window itself loses the focus. */
  onLeave?: () => void
}

/**
 * A field for a date, or for a date and time. It never reports the years 0002, 0020 and 0202 that it has while 2027 is
 * typed. A year left at two digits is one of this century; in a form, any other unusable year prevents saving.
 */
export function DateField({ timed, value, onChange, onLeave, onKeyDown, ...rest }: DateFieldProps) {
  const [incomplete, setIncomplete] = useState('')

  function take(typed: string) {
    const usable = isUsableDay(typed.slice(0, 10))
    setIncomplete(usable ? '' : typed)
    onChange(usable ? typed : '')
  }

  function finish() {
    // The parent may have replaced an incomplete date.
    if (incomplete && !value) take(withCentury(incomplete))
  }

  // A disabled button doesn't take the focus, and may be disabled only because the date is incomplete.
  useEffect(() => {
    if (!incomplete) return
    const onPointerDown = ({ target }: PointerEvent) => {
      if ((target as Element).closest('button:disabled')) finish()
    }
    addEventListener('pointerdown', onPointerDown, true)
    return () => removeEventListener('pointerdown', onPointerDown, true)
  })

  const time = timed ? ['T00:00', 'T23:59'] : ['', '']
  return (
    <input
      min={`1001-01-01${time[0]}`}
      max={`9998-12-31${time[1]}`}
      {...rest}
      type={timed ? 'datetime-local' : 'date'}
      value={value || incomplete}
      onChange={({ target }) => take(target.value)}
      onKeyDown={press => {
        if (isSubmit(press)) finish()
        onKeyDown?.(press)
      }}
      onBlur={({ target }) => {
        if (document.activeElement === target) return
        finish()
        onLeave?.()
      }}
    />
  )
}
