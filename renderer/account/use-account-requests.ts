import { type MouseEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'

/** The sentence of a failed request, or a general one where it carries none. */
export const explain = (failure: unknown, otherwise: string): string =>
  (failure instanceof Error && failure.message && stripIpcError(failure.message)) || otherwise

/**
 * Signing in, signing out and calling either off. Their buttons go while they run: afterwards the focus returns to
 * where it was before.
 */
export function useAccountRequests(
  panel: RefObject<HTMLElement | null>,
  inProgress: boolean,
  setError: (error: string) => void,
) {
  const [returning, setReturning] = useState(false)
  const before = useRef<Element | null>(null)
  const remember = () => {
    before.current ??= document.activeElement
  }

  useEffect(() => {
    if (!returning || inProgress) return
    const left = before.current
    const usable = left instanceof HTMLElement && left !== document.body && left.isConnected
    const target =
      usable && !left.closest('[inert]') && !left.matches(':disabled')
        ? left
        : panel.current?.querySelector<HTMLElement>('button:enabled')
    target?.focus()
    before.current = null
    setReturning(false)
  }, [panel, returning, inProgress])

  const ask = async (request: () => Promise<void>) => {
    setError('')
    try {
      await request()
    } catch (failure) {
      setError(explain(failure, t('accountControl.couldNotSwitchAccounts')))
    }
  }
  const change = (request: () => Promise<void>) => async () => {
    setReturning(false)
    remember()
    await ask(request)
    setReturning(true)
  }

  return {
    signIn: change(() => orvanel.account.signIn()),
    signOut: change(() => orvanel.account.signOut()),
    cancel: () => ask(() => orvanel.account.cancelSignIn()),
    /** A press with the pointer leaves the focus where it is. */
    onMouseDown(press: MouseEvent) {
      const button = (press.target as Element).closest('button')
      if (!button) return
      press.preventDefault()
      if (!button.disabled) remember()
    },
  }
}
