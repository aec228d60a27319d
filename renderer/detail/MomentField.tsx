import { type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { isCancel, isSubmit } from '../ui/keys.ts'
import { DEBOUNCE_MS } from './open-item.ts'

/** On its way to 2027, a year is 2, 20 and 202. */
const HALF_TYPED_YEAR = /^0\d{3}-/

interface MomentFieldProps {
  type: 'date' | 'time'
  label: string
  value: string | null
  /** The value in words; they give way to the field while it is used. */
  words: ReactNode
  onPick: (value: string | null) => Promise<unknown>
}

/**
 * A date or time. One that is picked counts at once; one that is typed counts after a pause or when the field is
 * left, since every key on the way makes another date, or none.
 */
export function MomentField({ type, label, value, words, onPick }: MomentFieldProps) {
  const stored = value ?? ''
  const [chosen, setChosen] = useState<string | null>(null)
  const typing = useRef(false)
  const pause = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(pause.current), [])
  const opening = useRef(false)

  async function apply(next: string) {
    clearTimeout(pause.current)
    typing.current = false
    if (next !== stored) await onPick(next || null)
    // Until it is read again, the field keeps what was chosen.
    setChosen(now => (now === next ? null : now))
  }

  function finish(field: HTMLInputElement) {
    if (field.validity.badInput) revert(field)
    else if (chosen !== null) apply(chosen)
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
        max={type === 'date' ? '9999-12-31' : undefined}
        value={chosen ?? stored}
        onChange={({ target }) => {
          const next = target.value
          setChosen(next)
          clearTimeout(pause.current)
          if (!typing.current) apply(next)
          else if (next && !HALF_TYPED_YEAR.test(next)) {
            pause.current = setTimeout(() => apply(next), DEBOUNCE_MS)
          }
        }}
        onPointerDown={press => {
          typing.current = false
          opening.current = document.activeElement !== press.currentTarget
        }}
        onClick={click => {
          if (opening.current && navigator.userActivation.isActive) click.currentTarget.showPicker()
        }}
        onKeyDown={press => {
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
