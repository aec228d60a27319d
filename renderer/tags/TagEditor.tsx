import { useId, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { type Tag, type TagChange, type TagGroup, tagGroups } from '#shared/records/tag.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import { SerialQueue } from '#shared/serial-queue.ts'
import { settledTags } from '../catalog/catalog.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type EditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import { LineQueue } from '../ui/line-queue.ts'
import { Notice } from '../ui/Notice.tsx'
import { rendered } from '../ui/rendered.ts'
import { useLatest } from '../ui/use-latest.ts'
import { useRefocus } from '../ui/use-refocus.ts'
import { useWrite } from '../ui/use-write.ts'
import { tagsFor } from '../view/vocabulary.ts'
import './tags.css'

interface TagEditorProps {
  /** The id of the item or picture. */
  id: string
  tagIds: string[] | undefined
  /** All tags of the catalog. */
  tags: readonly Tag[]
  disabled: boolean
  guard: EditorGuard
  onSave: (change: TagChange) => Promise<unknown>
  /** Called after a write, to read again. */
  onChanged: () => Promise<unknown>
}

/** The tags of an item or picture, with buttons that remove them and a field that adds one. */
export function TagEditor({ id, tagIds = [], tags, disabled, guard, onSave, onChanged }: TagEditorProps) {
  const [text, setText] = useState('')
  const [waiting, setWaiting] = useState<string[]>([])
  const { busy, error, write, clearError, fail } = useWrite()
  const suggestions = useId()
  /** The current text, even before the next render. */
  const typed = useRef('')
  function type(text: string) {
    typed.current = text
    setText(text)
  }

  const save = (added: string[], without: string[]) =>
    write(async () => {
      // Removes the ids of deleted tags. Waits for the newest list, which includes tags just created elsewhere.
      const live = (await settledTags()).map(tag => tag.id)
      const keep = tagIds.filter(tagId => shareTag(live, [tagId]) && !shareTag(without, [tagId]))
      await onSave({ keep, names: added, seen: tagIds })
      await onChanged()
    })
  /** The functions of the last render, so that a queued change is based on the current tags. */
  const latest = useLatest({ save, error })
  const [changes] = useState(() => new SerialQueue())
  const change = (added: string[], without: string[] = []) =>
    changes.run(async () => {
      const before = latest.current.error
      const saved = await latest.current.save(added, without)
      // Wait for the render with the new tags, on which the next change is based.
      await rendered()
      // The error of a refused name stays until the name has returned to the field.
      if (saved && names.refused) fail(before)
      return saved
    })
  const [names] = useState(
    () =>
      new LineQueue<string>(name => change([name]), {
        isEmpty: () => !typed.current.trim(),
        show: type,
        keep: setWaiting,
      }),
  )

  useLocalDraft(t('tags.title'), text || waiting.length > 0 ? { id, text, waiting } : null)
  useGuardAnswer(guard, async () => {
    await names.idle()
    await changes.idle()
    names.offer()
    if (!typed.current.trim()) return true
    fail(t('catalog.unsaved'))
    return false
  })

  function add() {
    const name = text.trim()
    if (!name || disabled) return
    type('')
    names.add(name)
  }
  const remove = ({ ids }: TagGroup) => change([], ids)
  const line = useRef<HTMLDivElement>(null)
  const refocus = useRefocus()
  /** For buttons that their own click removes. */
  const andReturn = (act: () => unknown) => () => {
    refocus(() => line.current?.querySelector('input'))
    act()
  }
  function cancel() {
    type('')
    clearError()
    names.offer()
  }

  const carried = tagsFor({ tagIds }, tags)
  const offered = tagGroups(tags).filter(({ key }) => !carried.some(group => group.key === key))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't take part in its parent's grid
    <div
      role="group"
      aria-label={t('tags.title')}
      className="tag-editor"
      onFocus={({ currentTarget }) => {
        // Chromium rebuilds a field when its first suggestion appears. Later, this would interrupt a syllable.
        currentTarget.querySelector('datalist')!.appendChild(new Option('-')).remove()
      }}
    >
      <span className="label">{t('tags.title')}</span>
      <div ref={line} className="tag-line">
        {carried.map(group => (
          <span key={group.key} className="tag">
            <span className="cut">{group.name}</span>
            <button
              type="button"
              aria-label={t('tags.remove', { name: group.name })}
              disabled={disabled || busy}
              onClick={andReturn(() => remove(group))}
            >
              <Icon name="close" />
            </button>
          </span>
        ))}
        <LineEditor
          label={t('tags.add')}
          placeholder={t('tags.add')}
          className="tag-field"
          list={suggestions}
          value={text}
          disabled={disabled}
          onChange={type}
          onSubmit={add}
          onCancel={text || error ? cancel : undefined}
        />
        <datalist id={suggestions}>
          {offered.map(({ key, name }) => (
            <option key={key} value={name} />
          ))}
        </datalist>
        {text.trim() && (
          <>
            <button type="button" className="link" disabled={disabled} onClick={andReturn(add)}>
              {t('catalog.save')}
            </button>
            <button type="button" className="link" onClick={andReturn(cancel)}>
              {t('catalog.cancel')}
            </button>
          </>
        )}
        {error && <Notice wrong>{error}</Notice>}
      </div>
    </div>
  )
}
