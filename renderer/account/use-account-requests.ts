import { type MouseEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { stripIpcError } from '../ui/ipc-error.ts'

/** The message of a failed request, or `otherwise` if it has none. */
export const explain = (failure: unknown, otherwise: string): string =>
  (failure instanceof Error && failure.message && stripIpcError(failure.message)) || otherwise

/**
 * Signs in, signs out, and cancels the sign-in. Their buttons are removed while a request runs. After that, the focus
 * returns to where it was before.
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
    /** Clicking a button doesn't move the focus. */
    onMouseDown(press: MouseEvent) {
      const button = (press.target as Element).closest('button')
      if (!button) return
      press.preventDefault()
      if (!button.disabled) remember()
    },
  }
}
