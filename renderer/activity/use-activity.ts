import { useEffect, useMemo, useState } from 'react'
import type { ActivityRange, ActivitySettings } from '#shared/records/activity.ts'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import { todayKey } from '../view/days.ts'
import { type Days, rangeOf } from './range.ts'

export type Activity = ReturnType<typeof useActivity>

/** The recorder's state and the entries of the chosen days, kept up to date, and `run` for actions on them. */
export function useActivity() {
  const [days, setDays] = useState<Days>(() => ({ from: todayKey(), to: todayKey() }))
  const range = useMemo(() => rangeOf(days), [days])
  const [notice, setNotice] = useState('')
  const { busy, error, write, idle, fail, clearError } = useWrite()
  const { value, error: readError, reload } = useRead(() => readActivity(range), [range])
  useEffect(() => orvanel.activity.onChanged(reload), [reload])

  /** Runs one action at a time. Its read replaces older ones, which may include deleted entries. */
  const run = (action: () => Promise<unknown>) =>
    write(async () => {
      setNotice('')
      await action()
      await reload()
    })

  /** True once the change is stored. */
  async function configure(change: Partial<ActivitySettings>): Promise<boolean> {
    return value !== null && run(() => orvanel.activity.configure({ ...value.state.settings, ...change }))
  }

  return {
    state: value?.state ?? null,
    /** Null before the first read. */
    entries: value?.entries ?? null,
    days,
    setDays,
    range,
    busy,
    error: error || readError,
    idle,
    fail,
    clearError,
    notice,
    setNotice,
    run,
    configure,
  }
}

async function readActivity(range: ActivityRange | null) {
  const state = await orvanel.activity.state()
  if (!range) return { state, entries: [] }
  const entries = await orvanel.activity.list(range)
  // Deleting a day shortens an entry of the night before to end at midnight. The API still lists it for that day.
  const { from } = range
  return { state, entries: entries.filter(({ startedAt, endedAt }) => endedAt > from || startedAt >= from) }
}
