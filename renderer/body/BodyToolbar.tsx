import type { Editor } from '@tiptap/core'
import { useEditorState } from '@tiptap/react'
import { type ReactNode, type RefObject, useState } from 'react'
import { HIGHLIGHT_COLORS, type HighlightColor } from '#shared/body/document.ts'
import { t } from '#shared/language/translate.ts'
import type { EditorGuard } from '../ui/editor-guard.ts'
import { linkBefore } from './content.ts'
import { LinkField } from './LinkField.tsx'

export const COLOR_LABEL = {
  yellow: 'body.color.yellow',
  green: 'body.color.green',
  blue: 'body.color.blue',
  pink: 'body.color.pink',
  purple: 'body.color.purple',
} as const satisfies Record<HighlightColor, string>

interface BodyToolbarProps {
  editor: Editor
  /** The last colour used, which the keyboard shortcut applies. */
  highlight: RefObject<HighlightColor>
  /** The text of the link field; null while it is closed. */
  link: string | null
  /** The field's `key`, so that opening it again resets it. */
  linkOpenings: number
  linkGuard: EditorGuard
  onLinkChange: (link: string | null) => void
  onLink: () => void
}

export function BodyToolbar({
  editor,
  highlight,
  link,
  linkOpenings,
  linkGuard,
  onLinkChange,
  onLink,
}: BodyToolbarProps) {
  const [lastColor, setLastColor] = useState(highlight.current)
  const active = useEditorState({
    editor,
    selector: ({ editor }) => ({
      bold: editor.isActive('bold'),
      italic: editor.isActive('italic'),
      code: editor.isActive('code'),
      link: editor.isActive('link') || linkBefore(editor) !== undefined,
      highlight: editor.isActive('highlight'),
      color: HIGHLIGHT_COLORS.find(color => editor.isActive('highlight', { color })),
    }),
  })
  const change = () => editor.chain().focus()

  function applyHighlight(color: HighlightColor) {
    highlight.current = color
    setLastColor(color)
    // At the caret alone, the colour of the text before it ends the highlight for what is typed next.
    if (editor.state.selection.empty) change().toggleHighlight({ color }).run()
    // As `replaceMark` does.
    else change().unsetHighlight().setHighlight({ color }).run()
  }

  return (
    <>
      {link !== null && (
        <LinkField
          key={linkOpenings}
          editor={editor}
          guard={linkGuard}
          inLink={active.link}
          value={link}
          onChange={onLinkChange}
        />
      )}
      <div role="toolbar" className="body-tools" aria-label={t('body.format')}>
        <Tool
          label={t('body.bold')}
          keys="⌘B"
          pressed={active.bold}
          onPress={() => change().toggleBold().run()}
        >
          <b>B</b>
        </Tool>
        <Tool
          label={t('body.italic')}
          keys="⌘I"
          pressed={active.italic}
          onPress={() => change().toggleItalic().run()}
        >
          <i>I</i>
        </Tool>
        <Tool
          label={t('body.code')}
          keys="⌘E"
          pressed={active.code}
          onPress={() => change().toggleCode().run()}
        >
          {'</>'}
        </Tool>
        <Tool label={t('body.link')} keys="⌘K" pressed={active.link} onPress={onLink}>
          {t('body.link')}
        </Tool>
        <hr />
        {HIGHLIGHT_COLORS.map(color => (
          <Tool
            key={color}
            label={t('body.highlight', { color: t(COLOR_LABEL[color]) })}
            keys={color === lastColor ? '⌘⇧H' : ''}
            pressed={active.color === color}
            onPress={() => applyHighlight(color)}
          >
            <span className={`swatch hl-${color}`} />
          </Tool>
        ))}
        <Tool
          label={t('body.clearHighlight')}
          disabled={!active.highlight}
          onPress={() => change().unsetMark('highlight', { extendEmptyMarkRange: true }).run()}
        >
          ⌫
        </Tool>
      </div>
    </>
  )
}

interface ToolProps {
  label: string
  /** The keyboard shortcut on macOS. */
  keys?: string
  pressed?: boolean
  disabled?: boolean
  onPress: () => void
  children: ReactNode
}

const Tool = ({ label, keys, pressed, disabled, onPress, children }: ToolProps) => (
  <button
    type="button"
    aria-label={label}
    title={keys ? `${label} ${keysHere(keys)}` : label}
    aria-pressed={pressed}
    disabled={disabled}
    onClick={onPress}
  >
    {children}
  </button>
)

const keysHere = (keys: string) =>
  orvanel.platform === 'macos' ? keys : keys.replace('⌘', 'Ctrl+').replace('⇧', 'Shift+')
