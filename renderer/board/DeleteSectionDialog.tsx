import { t } from '#shared/language/translate.ts'
import { Dialog } from '../ui/Dialog.tsx'
import { useBoard, useBoardState } from './board-context.ts'

/** Asks before a section is deleted. Not `window.confirm`: on Windows, Electron's text fields take no input after it. */
export function DeleteSectionDialog() {
  const { model } = useBoard()
  const section = useBoardState(model, state => state.deleting)
  const count = useBoardState(model, ({ deleting, items }) =>
    deleting ? items.filter(item => item.kind === 'task' && item.sectionId === deleting.id).length : 0,
  )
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
        <button type="button" className="btn l late" onClick={() => model.deleteSection(section)}>
          {t('veskBoard.removeSection')}
        </button>
      </footer>
    </Dialog>
  )
}
