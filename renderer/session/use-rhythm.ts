import { useCallback, useEffect, useState } from 'react'
import { logFailure } from '#shared/log.ts'
import type { CurrentRhythm, Rhythm } from '#shared/records/rhythm.ts'
import type { Session } from '#shared/records/session.ts'
import type { TableName } from '#shared/records/tables.ts'
import { followChanges, NewestRead } from '../ui/reading.ts'
import { useWrite } from '../ui/use-write.ts'

/** The tables on which a running rhythm depends: itself, its session and the sets. */
const TABLES: TableName[] = ['kv', 'sessions', 'rhythms']

/** A session's rhythm, and the rhythms to choose from. */
export function useRhythm({ id: sessionId }: Session) {
  const [current, setCurrent] = useState<CurrentRhythm | null>(null)
  const [sets, setSets] = useState<Rhythm[]>([])
  const { busy, error, write } = useWrite()
  const [readError, setReadError] = useState('')
  // Shared by reads and changes, so that a change makes reads in progress outdated.
  const [reads] = useState(() => new NewestRead())

  const readCurrent = useCallback(async () => {
    const isNewest = reads.begin()
    const answer = await orvanel.rhythm.current()
    if (isNewest()) setCurrent(answer)
  }, [reads])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another session has another rhythm
  useEffect(() => {
    const read = () =>
      reads.run(
        () => Promise.all([orvanel.rhythm.current(), orvanel.rhythm.list()]),
        ([answer, list]) => {
          setCurrent(answer)
          setSets(list)
          setReadError('')
        },
        setReadError,
      )
    read()
    const stop = followChanges({ tables: TABLES, onFocus: true }, read)
    return () => {
      reads.cancel()
      stop()
    }
  }, [sessionId, reads])

  const change = (operation: () => Promise<CurrentRhythm>) =>
    write(async () => {
      const isNewest = reads.begin()
      try {
        const answer = await operation()
        if (isNewest()) setCurrent(answer)
        else await readCurrent()
      } catch (failure) {
        await readCurrent().catch(logFailure('reading the rhythm'))
        throw failure
      }
    })

  const run = current?.run?.sessionId === sessionId ? current.run : null
  const last = sets.find(({ id }) => id === current?.lastId) ?? sets[0] ?? null
  return { sessionId, run, last, sets, busy, error: error || readError, change }
}

export type SessionRhythm = ReturnType<typeof useRhythm>
