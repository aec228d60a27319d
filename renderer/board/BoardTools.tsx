import type { ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import { Notice } from '../ui/Notice.tsx'
import { AddMenu } from './AddMenu.tsx'
import { type BoardView, useBoardState } from './board-context.ts'

/** Shown instead of the board while it is loading or can't be read. */
export function BoardLoading({ problem, onReload }: { problem: string | null; onReload: () => void }) {
  return (
    <div
      className={`sheet room-sheet board-loading ${problem ? '' : 'is-loading'}`}
      aria-busy={!problem}
      role={problem ? 'alert' : 'status'}
    >
      {problem ?? t('veskBoard.loadingBoard')}
      {problem && (
        <button type="button" className="link" onClick={onReload}>
          {t('common.reload')}
        </button>
      )}
    </div>
  )
}

/** The errors and notices above the cards. */
export function BoardNotices({
  view: { model, deleted },
  children,
}: {
  view: BoardView
  children: ReactNode
}) {
  const error = useBoardState(model, state => state.error)
  const loadError = useBoardState(model, state => state.loadError)
  const notice = useBoardState(model, state => state.notice)
  return (
    <div className="board-notices">
      {children}
      {notice && <Notice>{notice}</Notice>}
      {error && (
        <Notice wrong>
          {error}
          <button type="button" className="link" onClick={model.saveAgain}>
            {t('common.saveAgain')}
          </button>
        </Notice>
      )}
      {loadError && !deleted && (
        <Notice wrong>
          {loadError}
          <button type="button" className="link" onClick={model.load}>
            {t('common.reload')}
          </button>
        </Notice>
      )}
    </div>
  )
}

interface ToolsProps {
  view: BoardView
  tag: string | undefined
  inert: boolean
}

/** The toolbar above the cards: the tag filter and the add menu. */
export function BoardTools({ view: { model, look, deleted }, tag, inert }: ToolsProps) {
  const saving = useBoardState(model, state => state.saving)
  const status = deleted
    ? t('veskBoard.thisVeskWasDeletedYourDraftWillBeSaved')
    : saving && t('veskBoard.savingLayout')
  return (
    <div className="tools" inert={inert}>
      {status && (
        <p className="sheet room-sheet" role="status">
          {status}
        </p>
      )}
      <div className="sheet room-sheet">
        <select
          className="pick bare"
          aria-label={t('tags.filter')}
          title={t('tags.title')}
          value={tag ?? ''}
          onChange={change => model.chooseTag(change.target.value || undefined)}
        >
          <option value="">{t('tags.all')}</option>
          {look.tags.map(({ key, name }) => (
            <option key={key} value={key}>
              {name}
            </option>
          ))}
        </select>
        <AddMenu />
      </div>
    </div>
  )
}
