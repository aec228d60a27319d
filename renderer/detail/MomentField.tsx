import { type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { isCancel, isSubmit } from '../ui/keys.ts'
import { isUsableDay, withCentury } from '../view/days.ts'
import { DEBOUNCE_MS } from './open-item.ts'

interface MomentFieldProps {
  type: 'date' | 'time'
  label: string
  value: string | null
  /** The value in words, shown while the field doesn't have the focus. */
  words: ReactNode
  onPick: (value: string | null) => Promise<unknown>
  onFocus?: () => void
}

/** A time typed without AM or PM, such as 0930 or 930, which the browser leaves incomplete. */
function typedTime(digits: string): string | null {
  const [, hour, minute] = /^(0\d|1[0-2]|[2-9])([0-5]\d)$/.exec(digits) ?? []
  return hour ? `${hour.padStart(2, '0')}:${minute}` : null
}

/**
 * A date or time field. A picked value is applied at once. A typed one is applied after a pause or on leaving the
 * field, since each key press changes it to another date, or to an invalid one.
 */
export function MomentField({ type, label, value, words, onPick, onFocus }: MomentFieldProps) {
  const stored = value ?? ''
  const [chosen, setChosen] = useState<string | null>(null)
  const typing = useRef(false)
  const digits = useRef('')
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(pause.current), [])
  const isWhole = (next: string) => type === 'time' || isUsableDay(next)

  async function apply(next: string) {
    clearTimeout(pause.current)
    typing.current = false
    if (next !== stored) await onPick(next || null)
    // The field shows the chosen value until the item has been read again.
    setChosen(now => (now === next ? null : now))
  }

  function finish(field: HTMLInputElement) {
    const { badInput } = field.validity
    const typed = badInput && type === 'time' ? typedTime(digits.current) : null
    digits.current = ''
    const next = typed ?? (chosen && withCentury(chosen))
    if ((badInput && !typed) || (next && !isWhole(next))) revert(field)
    else if (next !== null) {
      setChosen(next)
      apply(next)
    }
  }

  function revert(field: HTMLInputElement) {
    clearTimeout(pause.current)
    typing.current = false
    field.value = stored
    setChosen(null)
  }

  return (
    <span className={`prop moment ${value ? '' : 'none'}`}>
      <span aria-hidden="true">{value ? words : t('common.none')}</span>
      <input
        type={type}
        aria-label={label}
        max={type === 'date' ? '9998-12-31' : undefined}
        value={chosen ?? stored}
        onFocus={onFocus}
        onChange={({ target }) => {
          const next = target.value
          setChosen(next)
          clearTimeout(pause.current)
          if (!typing.current) apply(next)
          else if (next && isWhole(next)) {
            pause.current = setTimeout(() => apply(next), DEBOUNCE_MS)
          }
        }}
        onPointerDown={() => {
          typing.current = false
          digits.current = ''
        }}
        onMouseDown={press => {
          const field = press.currentTarget
          if (document.activeElement === field) return
          // The words were clicked, not a part of the date, so typing begins with its first part. A Korean time begins with
          // 오전, which takes no digits; while it is hidden, it can't take the focus.
          press.preventDefault()
          field.classList.add('is-entered')
          field.focus()
          field.classList.remove('is-entered')
        }}
        onKeyDown={press => {
          if (/^\d$/.test(press.key)) digits.current += press.key
          else if (/^(Arrow|Backspace|Delete|Escape)/.test(press.key)) digits.current = ''
          if (isSubmit(press)) finish(press.currentTarget)
          else if (isCancel(press) && typing.current) {
            press.preventDefault()
            press.stopPropagation()
            revert(press.currentTarget)
          } else if (/^(\d|Arrow(Up|Down)|Backspace|Delete)$/.test(press.key)) typing.current = true
        }}
        onBlur={({ target }) => {
          if (document.activeElement !== target) finish(target)
        }}
      />
    </span>
  )
}
