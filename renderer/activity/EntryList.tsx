import { memo, type ReactNode, useCallback, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { ActivityEntry, ActivityRange } from '#shared/records/activity.ts'
import { keepSame } from '../ui/keep-same.ts'
import { useLatest } from '../ui/use-latest.ts'
import { readableAddress } from '../view/readable-address.ts'
import { Excerpts } from './Excerpts.tsx'
import { duration, instant } from './format.ts'
import { timeInRange } from './range.ts'

interface EntryListProps {
  entries: ActivityEntry[]
  range: ActivityRange
  busy: boolean
  onOpenSource: (id: string) => void
  onError: (error: string) => void
}

/** The recorded intervals. One at a time shows its excerpts. */
export function EntryList({ entries, range, busy, onOpenSource, onError }: EntryListProps) {
  const [expandedId, setExpandedId] = useState<string | null>(null)
  const toggle = useCallback((id: string) => setExpandedId(open => (open === id ? null : id)), [])
  const latestOpenSource = useLatest(onOpenSource)
  const openSource = useCallback((id: string) => latestOpenSource.current(id), [latestOpenSource])

  // While recording, up to 500 entries arrive every two seconds, and only the newest has changed.
  const [rows, setRows] = useState(entries)
  const kept = keepSame(rows, entries)
  if (kept !== rows) setRows(kept)

  return (
    <ol>
      {kept.map(entry => (
        <EntryRow
          key={entry.id}
          entry={entry}
          range={range}
          busy={busy}
          excerpts={
            entry.id === expandedId && <Excerpts id={entry.id} revision={entries} onError={onError} />
          }
          onToggle={toggle}
          onOpenSource={openSource}
        />
      ))}
    </ol>
  )
}

interface EntryRowProps extends Pick<EntryListProps, 'range' | 'busy' | 'onOpenSource'> {
  entry: ActivityEntry
  /** False while the row is collapsed. */
  excerpts: ReactNode
  onToggle: (id: string) => void
}

const EntryRow = memo(({ entry, range, busy, excerpts, onToggle, onOpenSource }: EntryRowProps) => {
  const { id, url } = entry
  const facts = (
    <span className="sum">
      {entry.sessionName} · {instant(entry.startedAt)} · {duration(timeInRange(entry, range))}
      {entry.idle && t('activityPanel.idle')}
    </span>
  )
  if (entry.source === 'gap') {
    return (
      <li className="is-gap">
        <b>{t('activityPanel.observationGap')}</b>
        {facts}
      </li>
    )
  }
  return (
    <li>
      <b>{entry.title || entry.appName}</b>
      {facts}
      <span className="sum activity-source">
        <span>
          {entry.appName} · {entry.appId}
        </span>
        {url ? (
          <span className="activity-address">
            <span className="cut" title={url}>
              {readableAddress(url)}
            </span>
            <button type="button" className="link" disabled={busy} onClick={() => onOpenSource(id)}>
              {t('common.openSource')}
            </button>
          </span>
        ) : (
          <span>{t('activityPanel.noSourceAddress')}</span>
        )}
      </span>
      <button
        type="button"
        className="btn bare"
        aria-expanded={Boolean(excerpts)}
        onClick={() => onToggle(id)}
      >
        {excerpts ? t('activityPanel.hideExcerpts') : t('activityPanel.showExcerpts')}
      </button>
      {excerpts}
    </li>
  )
})
