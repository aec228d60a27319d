import { useEffect, useRef, useState } from 'react'
import type { PlanRule } from '#shared/records/calendar.ts'
import { failureText } from '../ui/ipc-error.ts'
import { NewestRead } from '../ui/reading.ts'
import type { Guarded } from './use-error-line.ts'

/** A rule as it is being written; without an id it is a new one. */
export interface PlanForm {
  id: string | null
  /** 0 is Sunday; in the order in which they were chosen. */
  days: number[]
  start: string
  end: string
}

interface PlanRulesInput {
  workspaceId: string
  /** The state of the calendar connection, on which the rules depend. */
  calendar: string | undefined
  guarded: Guarded
  onChanged: () => void
}

/** The weekly stretches planned for a vesk, with the form in which one of them is written. */
export function usePlanRules({ workspaceId, calendar, guarded, onChanged }: PlanRulesInput) {
  const [rules, setRules] = useState<PlanRule[]>([])
  const [loading, setLoading] = useState(true)
  const [hint, setHint] = useState('')
  const [expanded, setExpanded] = useState(false)
  const [form, setForm] = useState<PlanForm | null>(null)
  const [reads] = useState(() => new NewestRead())
  const saving = useRef(false)

  const [load] = useState(() => async () => {
    const isNewest = reads.begin()
    setLoading(true)
    const outcome = await orvanel.plan.rules().then(
      list => ({ rules: list.filter(rule => rule.workspaceId === workspaceId), hint: '' }),
      failure => ({ rules: [], hint: failureText(failure) }),
    )
    if (!isNewest()) return
    setRules(outcome.rules)
    setHint(outcome.hint)
    setLoading(false)
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection has other rules
  useEffect(() => {
    load()
    return () => reads.cancel()
  }, [load, reads, calendar])

  async function submit() {
    if (saving.current || !form) return
    saving.current = true
    await guarded(async () => {
      const { id, days, start, end } = form
      const input = { workspaceId, weekdays: days, startTime: start, endTime: end }
      await (id ? orvanel.plan.update(id, input) : orvanel.plan.create(input))
      // What was typed while the rule was being stored stays open.
      setForm(now => (JSON.stringify(now) === JSON.stringify(form) ? null : now))
      await load()
      onChanged()
    })
    saving.current = false
  }

  const remove = (id: string) =>
    guarded(async () => {
      await orvanel.plan.delete(id)
      setForm(now => (now?.id === id ? null : now))
      await load()
      onChanged()
    })

  /** Opens the form, or closes it; what was refused before goes. */
  const show = (next: PlanForm | null) => guarded(async () => setForm(next))

  return { rules, loading, hint, expanded, setExpanded, form, setForm, show, submit, remove }
}

export type PlanRules = ReturnType<typeof usePlanRules>
