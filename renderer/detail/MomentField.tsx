import { type ReactNode, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { isCancel, isSubmit } from '../ui/keys.ts'

interface MomentFieldProps {
  type: 'date' | 'time'
  label: string
  value: string | null
  /** The value in words; they give way to the field while it is used. */
  words: ReactNode
  onPick: (value: string | null) => Promise<unknown>
}

/**
 * A date or time. One that is picked counts at once; one that is typed counts when the field is left, since every
 * key on the way makes another date, or none.
 */
export function MomentField({ type, label, value, words, onPick }: MomentFieldProps) {
  const stored = value ?? ''
  const [chosen, setChosen] = useState<string | null>(null)
  const typing = useRef(false)
  const opening = useRef(false)

  async function apply(next: string) {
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
          setChosen(target.value)
          if (!typing.current) apply(target.value)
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
