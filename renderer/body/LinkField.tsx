import type { Editor } from '@tiptap/core'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { useEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { type EditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { isCancel, isSubmit } from '../ui/keys.ts'
import { linkAddress, setLink } from './content.ts'

interface LinkFieldProps {
  editor: Editor
  /** Asked when the text is left, which applies a typed address. */
  guard: EditorGuard
  /** The caret is inside a link, which can be removed. */
  inLink: boolean
  value: string
  /** Null closes the field. */
  onChange: (value: string | null) => void
}

/** The field for a link's address. */
export function LinkField({ editor, guard, inLink, value, onChange }: LinkFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const [refused, setRefused] = useState(false)
  const [opened] = useState(value)
  /** The selection for which the field was opened. The user may have gone on writing elsewhere. */
  const place = useRef(editor.state.selection.getBookmark())
  useEffect(() => {
    const frame = requestAnimationFrame(() => field.current?.select())
    return () => cancelAnimationFrame(frame)
  }, [])
  useEffect(() => {
    const follow = ({ transaction }: { transaction: Transaction }) => {
      place.current = place.current.map(transaction.mapping)
    }
    editor.on('transaction', follow)
    return () => void editor.off('transaction', follow)
  }, [editor])

  function close() {
    onChange(null)
    editor.commands.focus()
  }

  function removeLink() {
    const { to } = editor.state.selection
    // No words stay selected, or the next letter would replace them.
    editor.chain().focus().extendMarkRange('link').unsetLink().setTextSelection(to).run()
    onChange(null)
  }

  /** Returns whether the text is an address. */
  function link(place: Selection): boolean {
    const text = value.trim()
    const href = linkAddress(text)
    setRefused(!href)
    if (!href) return false
    setLink(editor, place, text, href)
    onChange(null)
    return true
  }

  function applyLink() {
    if (!value.trim()) return removeLink()
    if (link(editor.state.selection)) editor.commands.focus()
  }

  useGuardAnswer(guard, () => {
    // An emptied field may have been meant for another address, so the link stays.
    if (!value.trim() || value === opened || link(place.current.resolve(editor.state.doc))) return true
    // During a navigation, nothing can take the focus, which would scroll to the field.
    field.current!.scrollIntoView({ block: 'nearest' })
    field.current!.focus()
    return false
  })

  return (
    <div className="body-link-field">
      <input
        ref={field}
        className={`field ${refused ? 'is-wrong' : ''}`}
        aria-label={t('body.linkAddress')}
        aria-invalid={refused}
        placeholder="https://"
        value={value}
        onChange={change => {
          setRefused(false)
          onChange(change.target.value)
        }}
        onKeyDown={press => {
          if (isSubmit(press)) {
            press.preventDefault()
            applyLink()
          } else if (isCancel(press)) {
            // Must not close a dialog around the editor.
            press.preventDefault()
            press.stopPropagation()
            close()
          }
        }}
      />
      <button type="button" className="btn" onClick={applyLink}>
        {t('body.applyLink')}
      </button>
      {inLink && (
        <button type="button" className="btn bare" onClick={removeLink}>
          {t('body.removeLink')}
        </button>
      )}
      {refused && (
        <p role="alert" className="notice wrong">
          {t('body.invalidLink')}
        </p>
      )}
    </div>
  )
}
