import {
  BrowserWindow,
  type ContextMenuParams,
  clipboard,
  Menu,
  type MenuItemConstructorOptions,
  type WebContents,
} from 'electron'
import { t } from '#shared/language/translate.ts'

type Entry = MenuItemConstructorOptions

/** Electron has no context menu of its own, not even for a misspelt word. */
export function offerTextMenu(page: WebContents): void {
  // By default, Electron on Windows checks spelling only in the system's language. On macOS, the system decides.
  page.session.setSpellCheckerLanguages(['ko', 'en-US'])
  page.on('context-menu', (_event, clicked) => {
    const entries = textMenu(page, clicked)
    // On macOS a right click doesn't change the focus, and by default the focused window gets the menu.
    const window = BrowserWindow.fromWebContents(page) ?? undefined
    if (entries.length) Menu.buildFromTemplate(entries).popup({ window })
  })
}

function textMenu(page: WebContents, clicked: ContextMenuParams): Entry[] {
  const { isEditable, editFlags, selectionText, linkURL, misspelledWord, dictionarySuggestions } = clicked
  const corrections = misspelledWord
    ? dictionarySuggestions.map(word => ({ label: word, click: () => page.replaceMisspelling(word) }))
    : []
  const link = /^(https?|mailto):/.test(linkURL)
    ? [{ label: t('menu.copyLink'), click: () => clipboard.writeText(linkURL) }]
    : []
  const copy: Entry = { role: 'copy', label: t('menu.copy'), enabled: editFlags.canCopy }
  const editing: Entry[] = [
    { role: 'cut', label: t('menu.cut'), enabled: editFlags.canCut },
    copy,
    { role: 'paste', label: t('menu.paste'), enabled: editFlags.canPaste },
  ]
  const text = isEditable ? editing : selectionText.trim() ? [copy] : []
  return [corrections, link, text]
    .filter(group => group.length)
    .flatMap((group, index) => (index === 0 ? group : [{ type: 'separator' as const }, ...group]))
}
