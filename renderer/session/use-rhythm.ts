import { useCallback, useEffect, useRef, useState } from 'react'
import type { CurrentRhythm, Rhythm } from '#shared/records/rhythm.ts'
import type { Session } from '#shared/records/session.ts'
import { stripIpcError } from '../ui/ipc-error.ts'
import { useWrite } from '../ui/use-write.ts'
import { useRhythmBell } from './rhythm-bell.ts'
import { useClock } from './use-elapsed.ts'

/** The tables on which a running rhythm depends: itself, its session and the sets. */
const TABLES = ['kv', 'sessions', 'rhythms']

/** The rhythm beside a session and the sets to choose from. It rings while `armed`, which one view at a time is. */
export function useRhythm({ id: sessionId, startedAt }: Session, armed: boolean) {
  const [current, setCurrent] = useState<CurrentRhythm | null>(null)
  const [sets, setSets] = useState<Rhythm[]>([])
  const { busy, error, write, fail } = useWrite()
  // Reads and changes count together: a change makes every read under way stale.
  const newest = useRef(0)

  const readCurrent = useCallback(async () => {
    const turn = ++newest.current
    const answer = await orvanel.rhythm.current()
    if (turn === newest.current) setCurrent(answer)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another session has another rhythm
  useEffect(() => {
    const read = () => {
      const turn = ++newest.current
      Promise.all([orvanel.rhythm.current(), orvanel.rhythm.list()]).then(
        ([answer, list]) => {
          if (turn !== newest.current) return
          setCurrent(answer)
          setSets(list)
        },
        failure => turn === newest.current && fail(stripIpcError(String(failure))),
      )
    }
    read()
    const stops = [
      orvanel.data.onChanged(({ tables }) => {
        if (tables.some(table => TABLES.includes(table))) read()
      }),
      orvanel.account.onChanged(({ phase }) => {
        if (phase === 'idle') read()
      }),
    ]
    window.addEventListener('focus', read)
    return () => {
      newest.current++
      for (const stop of stops) stop()
      window.removeEventListener('focus', read)
    }
  }, [sessionId, fail])

  const change = (operation: () => Promise<CurrentRhythm>) =>
    write(async () => {
      const turn = ++newest.current
      try {
        const answer = await operation()
        if (turn === newest.current) setCurrent(answer)
        else await readCurrent()
      } catch (failure) {
        await readCurrent().catch(() => {})
        throw failure
      }
    })

  const run = current?.run?.sessionId === sessionId ? current.run : null
  const last = sets.find(({ id }) => id === current?.lastId) ?? sets[0] ?? null
  // Not the session's time, which stands still while the clock is set back before its start.
  const position = useRhythmBell(run, useClock(startedAt), armed)
  return { sessionId, run, position, last, sets, busy, error, change }
}

export type SessionRhythm = ReturnType<typeof useRhythm>
