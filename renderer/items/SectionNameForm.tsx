import { t } from '#shared/language/translate.ts'
import { LineEditor } from '../ui/LineEditor.tsx'
import { useItemsPage, useItemsState } from './page-context.ts'

/** The form for the name of a new or existing section. */
export function SectionNameForm() {
  const { model } = useItemsPage()
  const draft = useItemsState(model, state => state.sectionDraft)
  if (!draft) return null
  const { section, name, saving } = draft
  const form = model.section
  return (
    <form
      key={section?.id}
      className="name-form"
      aria-label={t(section ? 'itemsView.renameSection' : 'itemsView.createSection')}
      onSubmit={submit => {
        submit.preventDefault()
        if (name.trim()) form.save()
      }}
    >
      <LineEditor
        autoFocus
        oldName={section?.name}
        data-field="section"
        label={t('itemsView.sectionName')}
        placeholder={t('itemsView.sectionName')}
        maxLength={120}
        value={name}
        disabled={saving}
        onChange={text => form.type(text)}
        onSubmit={() => void (name.trim() && form.save())}
        onCancel={() => form.close()}
      />
      <button type="submit" className="btn l" disabled={saving || !name.trim()}>
        {t('common.save')}
      </button>
      <button type="button" className="btn l bare" disabled={saving} onClick={() => form.close()}>
        {t('common.cancel')}
      </button>
    </form>
  )
}
