import { type RefObject, useMemo, useRef, useState } from 'react'
import { bodyEditable, decodeBody } from '#shared/body/decode.ts'
import { parseDocKey } from '#shared/body/document.ts'
import { docToPlain } from '#shared/body/plain-text.ts'
import { t } from '#shared/language/translate.ts'
import type { Item } from '#shared/records/item.ts'
import { BodyEditor, type BodyEditorHandle } from '../body/BodyEditor.tsx'
import { useVisitScroll } from '../navigation/navigation.ts'
import { isCancel, isSubmit } from '../ui/keys.ts'
import { Notice } from '../ui/Notice.tsx'
import { useSlice } from '../ui/use-slice.ts'
import { HeldText } from './HeldText.tsx'
import type { Field } from './item-text.ts'
import type { OpenItem } from './open-item.ts'

interface ItemTextProps {
  detail: OpenItem
  item: Item
  editor: RefObject<BodyEditorHandle | null>
  /** Nothing can be written while the item is gone. */
  sourceMissing: boolean
  onOpenLink: (address: string) => void
}

/** The title and the body, as they are written. */
export function ItemText({ detail, item, editor, sourceMissing, onOpenLink }: ItemTextProps) {
  const { draft, held } = useSlice(detail.state, ['draft', 'held'])
  const title = useRef<HTMLTextAreaElement>(null)
  const scroller = useRef<HTMLElement>(null)
  /** The title in which a syllable is being composed: replacing it would tear the syllable out of the input method. */
  const [composed, setComposed] = useState<string | null>(null)
  useVisitScroll(scroller, `detail-body:${item.id}`)
  const { body, bodyDoc } = item
  const state = useMemo(() => decodeBody({ body, bodyDoc }).state, [body, bodyDoc])
  const editable = bodyEditable(state)
  const isTask = item.kind === 'task'
  if (!draft) return null

  /** The buttons go with the choice: the writing goes on in the text that it was about. */
  const resolve = (field: Field) => (mine: boolean) => {
    const text = field === 'title' ? title : scroller
    text.current?.focus({ preventScroll: true })
    const theirs = held[field]
    if (!mine && theirs !== undefined) {
      // As an edit of the user's, so that undo brings back their own text.
      if (field === 'body') editor.current?.take(theirs)
      else replaceAsTyped(title.current!, theirs)
    }
    detail.resolveHeld(field, mine)
  }

  return (
    <>
      <textarea
        ref={title}
        className="item-title"
        rows={1}
        aria-label={t('common.title')}
        placeholder={t(isTask ? 'itemDetail.task' : 'itemDetail.titleOptional')}
        disabled={sourceMissing}
        value={composed ?? draft.title}
        onCompositionStart={() => setComposed(draft.title)}
        onCompositionEnd={() => setComposed(null)}
        onChange={({ target }) => {
          // It wraps, but it stays one line of text.
          const typed = target.value.replaceAll(/\s*\n\s*/g, ' ')
          detail.edit('title', typed, composed ?? undefined)
          if (composed !== null) setComposed(typed)
        }}
        onKeyDown={press => {
          if (isSubmit(press)) press.preventDefault()
          if (!isCancel(press)) return
          press.preventDefault()
          press.stopPropagation()
          detail.close()
        }}
      />
      {held.title !== undefined && <HeldText text={held.title} onResolve={resolve('title')} />}
      <BodyEditor
        value={draft.body}
        editable={editable && !sourceMissing}
        placeholder={t('itemDetail.writeSomethingHere')}
        ariaLabel={t('itemDetail.content')}
        scroller={scroller}
        handle={editor}
        onChange={key => detail.edit('body', key)}
        onOpenLink={onOpenLink}
      />
      {state === 'lossy' && <Notice>{t('body.lossy')}</Notice>}
      {!editable && <Notice>{t('body.readOnly')}</Notice>}
      {held.body !== undefined && <HeldText text={plainText(held.body)} onResolve={resolve('body')} />}
    </>
  )
}

/** Only this command leaves a step in the field's own undo history. */
function replaceAsTyped(input: HTMLTextAreaElement, text: string) {
  input.select()
  document.execCommand(text ? 'insertText' : 'delete', false, text)
}

function plainText(key: string): string {
  try {
    return docToPlain(parseDocKey(key))
  } catch {
    return ''
  }
}
