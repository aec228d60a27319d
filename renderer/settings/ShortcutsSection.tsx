import { type MessageKey, t } from '#shared/language/translate.ts'

const shortcuts = [
  { label: 'settingsPanel.openSettings', windows: 'Ctrl+,', macos: '⌘,' },
  { label: 'settingsPanel.collapseOrExpandSidebar', windows: 'Ctrl+\\', macos: '⌘\\' },
  { label: 'navigation.back', windows: 'Alt+←', macos: '⌘[' },
  { label: 'navigation.forward', windows: 'Alt+→', macos: '⌘]' },
  { label: 'settingsPanel.zoomIn', windows: 'Ctrl++ / Ctrl+=', macos: '⌘+ / ⌘=' },
  { label: 'settingsPanel.zoomOut', windows: 'Ctrl+-', macos: '⌘-' },
  { label: 'settingsPanel.resetZoom', windows: 'Ctrl+0', macos: '⌘0' },
  { label: 'settingsPanel.quickAddFromAnywhere', windows: 'Ctrl+Alt+Shift+Space', macos: '⌘⇧Space' },
  { label: 'settingsPanel.closeSettingsOrCancelInput', windows: 'Esc', macos: 'Esc' },
] as const satisfies { label: MessageKey; windows: string; macos: string }[]

/** The list of keyboard shortcuts that work everywhere in the app. */
export const ShortcutsSection = () => (
  <section className="set-part">
    <h2>{t('settingsPanel.shortcuts')}</h2>
    <dl className="keys">
      {shortcuts.map(shortcut => (
        <div key={shortcut.label}>
          <dt>{t(shortcut.label)}</dt>
          <dd>
            <kbd>{shortcut[orvanel.platform]}</kbd>
          </dd>
        </div>
      ))}
    </dl>
  </section>
)
