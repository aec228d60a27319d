import { type MouseEvent, useEffect } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Draft } from '#shared/records/draft.ts'
import { Fold } from '../ui/Fold.tsx'
import { Notice } from '../ui/Notice.tsx'
import { expectNextClick, rowsMayMove } from '../ui/pointer.ts'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import { localDate } from '../view/days.ts'
import { contentText } from './content-text.ts'
import './drafts.css'

/** Lists the unsaved input kept on this device. Drafts can be read and deleted here, but are never applied. */
export function LocalDrafts({ active }: { active: boolean }) {
  const { error, write, fail } = useWrite()

  const {
    value: drafts,
    error: readError,
    setValue: setDrafts,
  } = useRead(() => orvanel.drafts.list(), [], { tables: ['local_drafts'], enabled: active })
  const shownError = error || readError

  useEffect(() => {
    if (active) fail('')
  }, [active, fail])

  function remove({ id, label }: Draft, click: MouseEvent) {
    expectNextClick(click)
    write(async () => {
      await orvanel.drafts.save(id, label, null)
      setDrafts(list => list?.filter(draft => draft.id !== id) ?? null)
      // The others have moved up. A shaky second click would delete one for good, and is ignored.
      await rowsMayMove()
    })
  }

  return (
    <section className="local-drafts">
      <h3>{t('drafts.title')}</h3>
      <p className="sum">{t('drafts.help')}</p>
      {drafts?.length === 0 && <p className="empty">{t('drafts.empty')}</p>}
      <ul>
        {drafts?.map(draft => (
          <li key={draft.id}>
            <Fold label={`${draft.label} · ${localDate(draft.updatedAt)}`}>
              <p className="draft-text">{contentText(JSON.parse(draft.content))}</p>
              <button type="button" className="btn late" onClick={click => remove(draft, click)}>
                {t('drafts.delete')}
              </button>
            </Fold>
          </li>
        ))}
      </ul>
      {shownError && <Notice wrong>{shownError}</Notice>}
    </section>
  )
}
