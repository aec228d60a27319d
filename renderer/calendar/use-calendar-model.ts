import { useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { readTaskLayer } from '../item-lists/item-lists.ts'
import { type Navigation, useNavigation } from '../navigation/navigation.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { followChanges } from '../ui/reading.ts'
import { SLOW_GOOGLE_SAVE_MS } from '../ui/say-if-slow.ts'
import { useLatest } from '../ui/use-latest.ts'
import type { CalendarViewProps } from './CalendarView.tsx'
import { type CalendarHost, CalendarModel } from './model/calendar-model.ts'
import { unsavedInput } from './model/state.ts'
import type { CalendarVisit } from './model/visits.ts'

const POLL_MS = 60_000

/** Creates the page's model and connects it to the window: props, history, leave checks, draft and timers. */
export function useCalendarModel(props: CalendarViewProps, beforeNavigation: () => void) {
  const { status, itemRev, sessionId, workspaces, focus } = props
  const navigation = useNavigation()!
  const latest = useLatest({ props, navigation, beforeNavigation })

  const [model] = useState(() => {
    const host: CalendarHost = {
      memory: props.memory,
      width: () => window.innerWidth,
      navigate(calendarEntry) {
        latest.current.beforeNavigation()
        return latest.current.navigation.navigate({ calendarEntry })
      },
      noteFocus: () => latest.current.beforeNavigation(),
      clearRouteEntry() {
        const { visit, replace } = latest.current.navigation
        if (visit.route.calendarEntry) replace({ calendarEntry: null })
      },
      onEdited: () => latest.current.props.onEdited(),
      onCalendarChanged: () => latest.current.props.onCalendarChanged(),
      whileConnecting: connect => latest.current.props.whileConnecting(connect),
      onOpenItem: id => latest.current.props.onOpenItem(id),
      onOpenWorkspace: id => latest.current.props.onOpenWorkspace(id),
    }
    const { schedule, items, calendar } = orvanel
    const api = { schedule, items, calendar, readTaskLayer }
    return new CalendarModel(api, host, { status, itemRev, visit: visitOf(navigation) })
  })
  const state = useSyncExternalStore(model.store.subscribe, model.store.get)

  useLayoutEffect(() => model.start(), [model])
  useLayoutEffect(() => model.set({ status, itemRev }), [model, status, itemRev])
  useLayoutEffect(() => model.visits.enter(visitOf(navigation)), [model, navigation])
  useEffect(() => model.keepVeskFilter(workspaces.map(({ id }) => id)))

  useEffect(() => {
    if (!focus) return
    latest.current.props.onFocusDone(focus.id)
    model.focus.show(focus)
  }, [model, focus, latest])

  useEffect(() => {
    const poll = () => document.hidden || model.poll()
    const timer = setInterval(poll, POLL_MS)
    const unsubscribe = followChanges({ onFocus: true }, poll)
    // Reads are refused while the windows are being left. If they stay open, what was saved meanwhile is read now.
    const stop = orvanel.account.onChanged(({ phase }) => phase === 'idle' && poll())
    return () => {
      clearInterval(timer)
      unsubscribe()
      stop()
    }
  }, [model])

  useEffect(() => (sessionId === null ? undefined : () => model.sessionEnded(sessionId)), [model, sessionId])

  useLeaveCheck(model.checkLeave, { place: 'board', flush: () => model.canLeave(SLOW_GOOGLE_SAVE_MS) })
  const { editor, nextEditor, sending, unsaved, moves } = state
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new function after each change of the input
  const draft = useMemo(
    () => () => unsavedInput(model.state),
    [model, editor, nextEditor, sending, unsaved, moves],
  )
  useLocalDraft(t('drafts.calendar'), draft)

  // The first render of a restored visit happens before the model has restored its state.
  const arrived = !navigation.restoring || model.visits.isAt(navigation.visit.memory)
  return { model, state, arrived, settled: state.settled && arrived }
}

const visitOf = ({ visit, restoring }: Navigation): CalendarVisit => ({
  memory: visit.memory,
  restoring,
  entry: visit.route.calendarEntry,
})
