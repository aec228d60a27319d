import { useId, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import { type Tag, type TagGroup, type TagInput, tagGroups } from '#shared/records/tag.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import { settledTags } from '../catalog/catalog.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { type EditorGuard, useGuardAnswer } from '../ui/editor-guard.ts'
import { Icon } from '../ui/Icon.tsx'
import { LineEditor } from '../ui/LineEditor.tsx'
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
  useLocalDraft(t('tags.title'), text ? { id, text } : null)
  useGuardAnswer(guard, () => {
    if (!busy && !text.trim()) return true
    fail(t(busy ? 'catalog.saving' : 'catalog.unsaved'))
    return false
  })

  const carried = tagsFor({ tagIds }, tags)

  function save(names: string[], without: string[] = []) {
    if (disabled) return
    write(async () => {
      // Ids of deleted tags are dropped; one that was just made elsewhere must not be taken for such.
      const live = (await settledTags()).map(tag => tag.id)
      const keep = tagIds.filter(tagId => shareTag(live, [tagId]) && !shareTag(without, [tagId]))
      await onSave({ keep, names, seen: tagIds })
      if (names.length > 0) setText('')
      await onChanged()
    })
  }
  function add() {
    const name = text.trim()
    if (name) save([name])
  }
  const remove = ({ ids }: TagGroup) => save([], ids)
  function cancel() {
    setText('')
    clearError()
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
          // Not disabled, which would take the focus from someone adding a few.
          readOnly={busy}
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
            <button type="button" className="link" disabled={off} onClick={add}>
              {t('catalog.save')}
            </button>
            <button type="button" className="link" disabled={busy} onClick={cancel}>
              {t('catalog.cancel')}
            </button>
          </>
        )}
        {error && <Notice wrong>{error}</Notice>}
      </div>
    </div>
  )
}
