import { t } from '#shared/language/translate.ts'
import { Icon } from '../ui/Icon.tsx'
import { useNavigation } from './navigation.ts'

/** The shortcuts for back and forward, as displayed and in `aria-keyshortcuts` form. */
export const HISTORY_KEYS = {
  windows: {
    back: { shown: 'Alt+←', announced: 'Alt+ArrowLeft' },
    forward: { shown: 'Alt+→', announced: 'Alt+ArrowRight' },
  },
  macos: {
    back: { shown: '⌘[', announced: 'Meta+[' },
    forward: { shown: '⌘]', announced: 'Meta+]' },
  },
} as const

/** The history direction for a key press, or null if it isn't one of the shortcuts. */
export function historyStep(press: KeyboardEvent, platform: keyof typeof HISTORY_KEYS): -1 | 1 | null {
  const { key, altKey, ctrlKey, metaKey, shiftKey, repeat, isComposing } = press
  if (ctrlKey || shiftKey || repeat || isComposing) return null
  const [modified, back, forward] =
    platform === 'macos' ? [metaKey && !altKey, '[', ']'] : [altKey && !metaKey, 'ArrowLeft', 'ArrowRight']
  if (!modified) return null
  if (key === back) return -1
  return key === forward ? 1 : null
}

/** The back and forward buttons of the main window. */
export function HistoryControls({ className = '' }: { className?: string }) {
  const navigation = useNavigation()
  if (!navigation) return null
  const { back, forward, disabled, move } = navigation
  const keys = HISTORY_KEYS[orvanel.platform]
  const steps = [
    { direction: -1, label: t('navigation.back'), icon: 'left', possible: back, keys: keys.back },
    { direction: 1, label: t('navigation.forward'), icon: 'right', possible: forward, keys: keys.forward },
  ] as const
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div role="group" aria-label={t('navigation.history')} className={`history ${className}`}>
      {steps.map(({ direction, label, icon, possible, keys }) => (
        <button
          key={icon}
          type="button"
          className="icon-btn"
          aria-label={label}
          data-repeatable
          title={`${label} (${keys.shown})`}
          aria-keyshortcuts={keys.announced}
          disabled={disabled || !possible}
          onClick={() => move(direction)}
        >
          <Icon name={icon} />
        </button>
      ))}
    </div>
  )
}
