import { useId, useLayoutEffect, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { type Tag, type TagGroup, type TagInput, tagGroups } from '#shared/records/tag.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import { settledTags } from '../catalog/catalog.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type EditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
import { LineQueue } from '../ui/line-queue.ts'
import { Notice } from '../ui/Notice.tsx'
import { useWrite } from '../ui/use-write.ts'
import { tagsFor } from '../view/vocabulary.ts'
import './tags.css'

interface TagEditorProps {
  /** Of the item or picture. */
  id: string
  tagIds: string[] | undefined
  /** All tags, as the catalogue has them. */
  tags: readonly Tag[]
  disabled: boolean
  guard: EditorGuard
  onSave: (change: TagInput) => Promise<unknown>
  /** After a write: reads again what it changed. */
  onChanged: () => Promise<unknown>
}

/** The tags of one item or picture, each to be taken off, and a field that adds one by its name. */
export function TagEditor({ id, tagIds = [], tags, disabled, guard, onSave, onChanged }: TagEditorProps) {
  const [text, setText] = useState('')
  const { busy, error, write, clearError, fail } = useWrite()
  const suggestions = useId()
  const off = disabled || busy
  /** What was last drawn: a name that has waited for others is added to the tags as they are by then. */
  const latest = useRef({ text, addNow: (_name: string) => Promise.resolve(true) })
  const [names] = useState(
    () =>
      new LineQueue<string>(name => latest.current.addNow(name), {
        isEmpty: () => !latest.current.text.trim(),
        show: setText,
      }),
  )
  useLocalDraft(t('tags.title'), text ? { id, text } : null)
  useGuardAnswer(guard, () => {
    const saving = busy || names.busy
    if (!saving && !text.trim()) return true
    fail(t(saving ? 'catalog.saving' : 'catalog.unsaved'))
    return false
  })

  const carried = tagsFor({ tagIds }, tags)

  const save = (added: string[], without: string[] = []) =>
    write(async () => {
      // Ids of deleted tags are dropped; one that was just made elsewhere must not be taken for such.
      const live = (await settledTags()).map(tag => tag.id)
      const keep = tagIds.filter(tagId => shareTag(live, [tagId]) && !shareTag(without, [tagId]))
      await onSave({ keep, names: added, seen: tagIds })
      await onChanged()
    })
  useLayoutEffect(() => {
    latest.current = {
      text,
      async addNow(name) {
        const saved = await save([name])
        // The next one has to begin with the tags just read.
        await new Promise(done => setTimeout(done))
        return saved
      },
    }
  })

  function add() {
    const name = text.trim()
    if (!name || disabled) return
    setText('')
    names.add(name)
  }
  const remove = ({ ids }: TagGroup) => save([], ids)
  function cancel() {
    setText('')
    clearError()
    names.offer()
  }

  const offered = tagGroups(tags).filter(({ key }) => !carried.some(group => group.key === key))
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't take part in the grid around it
    <div role="group" aria-label={t('tags.title')} className="tag-editor">
      <span className="label">{t('tags.title')}</span>
      <div className="tag-line">
        {carried.map(group => (
          <span key={group.key} className="tag">
            <span className="cut">{group.name}</span>
            <button
              type="button"
              aria-label={t('tags.remove', { name: group.name })}
              disabled={off}
              onClick={() => remove(group)}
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
          onChange={setText}
          onSubmit={add}
          onCancel={cancel}
        />
        <datalist id={suggestions}>
          {offered.map(({ key, name }) => (
            <option key={key} value={name} />
          ))}
        </datalist>
        {text.trim() && (
          <>
            <button type="button" className="link" disabled={disabled} onClick={add}>
              {t('catalog.save')}
            </button>
            <button type="button" className="link" onClick={cancel}>
              {t('catalog.cancel')}
            </button>
          </>
        )}
        {error && <Notice wrong>{error}</Notice>}
      </div>
    </div>
  )
}
