import { useEffect, useState } from 'react'
import { Fold } from '#renderer/ui/Fold.tsx'
import { followTable } from '#renderer/ui/follow-table.ts'
import { stripIpcError } from '#renderer/ui/ipc-error.ts'
import { Notice } from '#renderer/ui/Notice.tsx'
import { localDate } from '#renderer/view/days.ts'
import { t } from '#shared/language/translate.ts'
import type { Draft } from '#shared/records/draft.ts'
import { contentText } from './content-text.ts'
import './drafts.css'

/** Input that was never saved, kept on this device: shown and deleted here, never applied to stored data. */
export function LocalDrafts({ active }: { active: boolean }) {
  const [drafts, setDrafts] = useState<Draft[]>([])
  const [error, setError] = useState('')

  useEffect(() => {
    if (active) return followTable('local_drafts', () => orvanel.drafts.list(), setDrafts, setError)
  }, [active])

  async function remove({ id, label }: Draft) {
    setError('')
    try {
      await orvanel.drafts.save(id, label, null)
      setDrafts(list => list.filter(draft => draft.id !== id))
    } catch (failure) {
      setError(stripIpcError(String(failure)))
    }
  }

  return (
    <section className="local-drafts">
      <h3>{t('drafts.title')}</h3>
      <p className="sum">{t('drafts.help')}</p>
      {drafts.length === 0 && <p className="empty">{t('drafts.empty')}</p>}
      <ul>
        {drafts.map(draft => (
          <li key={draft.id}>
            <Fold label={`${draft.label} · ${localDate(draft.updatedAt)}`}>
              <p className="draft-text">{contentText(JSON.parse(draft.content))}</p>
              <button type="button" className="btn late" onClick={() => remove(draft)}>
                {t('drafts.delete')}
              </button>
            </Fold>
          </li>
        ))}
      </ul>
      {error && <Notice wrong>{error}</Notice>}
    </section>
  )
}
