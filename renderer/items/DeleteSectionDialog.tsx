import { useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import type { Section } from '#shared/records/section.ts'
import { Dialog } from '../ui/Dialog.tsx'
import type { Model } from '../ui/model.ts'

interface DeleteSectionDialogProps {
  model: Pick<Model<object>, 'subscribe'> & {
    readonly state: { deleting: Section | null; items: ItemSummary[] }
    set(change: { deleting: null }): void
  }
  onDelete: (section: Section) => void
}

/** Asks before a section is deleted. Not `window.confirm`: on Windows, Electron's text fields take no input after it. */
export function DeleteSectionDialog({ model, onDelete }: DeleteSectionDialogProps) {
  const section = useSyncExternalStore(model.subscribe, () => model.state.deleting)
  const count = useSyncExternalStore(model.subscribe, () => {
    const { deleting, items } = model.state
    return deleting ? items.filter(item => item.kind === 'task' && item.sectionId === deleting.id).length : 0
  })
  if (!section) return null
  const cancel = () => model.set({ deleting: null })
  return (
    <Dialog label={t('veskBoard.removeSection')} className="question" onClose={cancel}>
      <h2>{section.name}</h2>
      <p>{t('veskBoard.removeSectionConfirm', { count })}</p>
      <footer>
        {/* The first button gets the focus. */}
        <button type="button" className="btn l" onClick={cancel}>
          {t('common.cancel')}
        </button>
        <button type="button" className="btn l late" onClick={() => onDelete(section)}>
          {t('veskBoard.removeSection')}
        </button>
      </footer>
    </Dialog>
  )
}
