import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react'
import { isFocusLost } from './focus.ts'
import { keepTabInside } from './keep-tab-inside.ts'
import './menu.css'

interface MenuProps {
  /** What the opening button shows: a text, or an icon with a text. */
  label: ReactNode
  className?: string
  /** The button's name where the label is only an icon. */
  ariaLabel?: string
  disabled?: boolean
  hidden?: boolean
  /** Opens from inside another menu, as one of its items. */
  submenu?: boolean
  children: (close: () => void) => ReactNode
}

/** A button that opens a list of `MenuItem`s beside it. */
export function Menu({
  label,
  className,
  ariaLabel,
  disabled,
  hidden,
  submenu = false,
  children,
}: MenuProps) {
  const { id, open, button, popup, close, popupProps } = usePopup('menu')

  const items = () =>
    [...popup.current!.querySelectorAll<HTMLElement>('[role=menuitem]:enabled')].filter(
      item => item.parentElement?.closest('[role=menu]') === popup.current,
    )

  function onKeyDown(press: KeyboardEvent<HTMLElement>) {
    if ((press.target as HTMLElement).closest('[role=menu]') !== popup.current) return
    const all = items()
    const at = all.indexOf(document.activeElement as HTMLElement)
    const moves: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at < 1 ? all.length - 1 : at - 1,
      Home: 0,
      End: all.length - 1,
    }
    const next = moves[press.key]
    if (next !== undefined) {
      press.preventDefault()
      all[next % all.length]?.focus()
    } else if (press.key === 'ArrowRight' && all[at]?.getAttribute('aria-haspopup') === 'menu') {
      press.preventDefault()
      all[at].click()
    } else if ((press.key === 'ArrowLeft' && submenu) || press.key === 'Tab') close()
  }

  return (
    <>
      <button
        type="button"
        ref={button}
        className={className}
        role={submenu ? 'menuitem' : undefined}
        aria-label={ariaLabel}
        aria-haspopup="menu"
        aria-expanded={open}
        disabled={disabled}
        hidden={hidden}
        popoverTarget={id}
        style={{ anchorName: `--${id}` }}
      >
        {label}
      </button>
      <div
        {...popupProps(() => items()[0])}
        className={submenu ? 'menu popup is-submenu' : 'menu popup'}
        role="menu"
        onKeyDown={onKeyDown}
      >
        {open && children(close)}
      </div>
    </>
  )
}

interface MenuPanelProps {
  label: ReactNode
  className?: string
  /** The button's name where the label is only an icon. */
  ariaLabel?: string
  panelLabel: string
  disabled?: boolean
  children: (close: () => void) => ReactNode
}

/** A button that opens a small panel of fields. It closes after a click marked `data-close-panel`. */
export function MenuPanel({ label, className, ariaLabel, panelLabel, disabled, children }: MenuPanelProps) {
  const { id, open, button, popup, close, popupProps } = usePopup('panel')
  return (
    <>
      <button
        type="button"
        ref={button}
        className={className}
        aria-label={ariaLabel}
        aria-haspopup="dialog"
        aria-expanded={open}
        disabled={disabled}
        popoverTarget={id}
        style={{ anchorName: `--${id}` }}
      >
        {label}
      </button>
      <div
        {...popupProps(() => popup.current!.querySelector<HTMLElement>('button:enabled, select:enabled'))}
        className="menu popup is-panel"
        role="dialog"
        aria-label={panelLabel}
        onKeyDown={keepTabInside}
        onClick={click => {
          if ((click.target as HTMLElement).closest('[data-close-panel]')) close()
        }}
      >
        {open && children(close)}
      </div>
    </>
  )
}

interface MenuItemProps {
  /** For an item of a submenu: closes the submenu and then its parent. */
  close: () => void
  onSelect: () => void
  /** Marks the current choice. */
  current?: boolean
  disabled?: boolean
  className?: string
  children: ReactNode
}

export const MenuItem = ({ close, onSelect, current, disabled, className, children }: MenuItemProps) => (
  <button
    type="button"
    role="menuitem"
    aria-current={current}
    className={className}
    disabled={disabled}
    onClick={() => {
      close()
      onSelect()
    }}
  >
    {typeof children === 'string' ? <span className="cut">{children}</span> : children}
  </button>
)

/** What menus and panels share: a native popover, tied and anchored to its button by one identifier. */
function usePopup(kind: 'menu' | 'panel') {
  const id = `${kind}-${useId().replace(/[^\w-]/g, '')}`
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const popup = useRef<HTMLDivElement>(null)

  function close() {
    if (popup.current?.matches(':popover-open')) popup.current.hidePopover()
  }

  const popupProps = (first: () => HTMLElement | null | undefined) => ({
    ref: popup,
    id,
    popover: 'auto' as const,
    style: { positionAnchor: `--${id}` },
    onBeforeToggle: (toggle: { target: unknown; newState: string }) => {
      if (toggle.target !== popup.current) return
      if (toggle.newState === 'open') {
        setOpen(true)
        requestAnimationFrame(() => first()?.focus())
        return
      }
      const lost = kind === 'menu' && isFocusLost()
      if (lost || popup.current?.contains(document.activeElement)) button.current?.focus()
      setOpen(false)
    },
  })

  return { id, open, button, popup, close, popupProps }
}
