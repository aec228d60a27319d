import type { IpcRenderer } from 'electron'
import { errorMessage } from '#shared/error-message.ts'
import type { SearchBatchResult } from '#shared/records/calendar.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import type { LeaveFlags, LeaveResult } from '#shared/records/leave.ts'
import type { LeaveHandler, OrvanelApi, Unsubscribe } from './api.ts'
import { methods } from './methods.ts'

type Listener = (...args: never[]) => void
type LeaveRequest = Partial<[...LeaveFlags, mainWindow: boolean]>

/**
 * How long a page may take to load, save its input and finish its requests before it answers a leave. The
 * main process waits longer, and assumes that a page without an answer hangs.
 */
const PATIENCE_MS = 8_000

/** Without a reason: the main process adds the message. */
const NOT_READY: LeaveResult = { ok: false, reason: '' }
const UNFINISHED: LeaveResult = { ok: false, reason: '', unfinished: true }

/** Builds the `orvanel` object of one page, and tracks its pending requests. */
export function createBridge(ipc: IpcRenderer, platform: NodeJS.Platform): OrvanelApi {
  const pending = new Set<Promise<unknown>>()
  const searches = new Set<string>()
  const leave = slot<LeaveHandler>()
  const mounted = Promise.withResolvers<void>()
  const settings = heldEvent<() => void>(ipc, 'settings:open')
  const reveal = heldEvent<(target: FloatingTarget, stopTimer: boolean) => void>(ipc, 'floating:reveal')

  /** Sends a request that a leave waits for. */
  function invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const answer = ipc.invoke(channel, ...args)
    const settled: Promise<unknown> = answer.then(
      () => pending.delete(settled),
      () => pending.delete(settled),
    )
    pending.add(settled)
    return answer
  }

  const searchBatch: OrvanelApi['schedule']['searchBatch'] = async (id, targets, input, receive) => {
    const delivered = new Set<string>()
    const deliver = (result: SearchBatchResult) => {
      if (delivered.has(result.calendarId)) return
      delivered.add(result.calendarId)
      receive(result)
    }
    const stop = subscribe(ipc, 'schedule:searchPage', (search: string, result: SearchBatchResult) => {
      if (search === id) deliver(result)
    })
    searches.add(id)
    try {
      const results = await ipc.invoke('schedule:searchBatch', id, targets, input)
      for (const result of (results as SearchBatchResult[] | undefined) ?? []) deliver(result)
    } finally {
      searches.delete(id)
      stop()
    }
  }

  /** Asks the page to save its input, then waits for its pending requests. Gives up once `late` is true. */
  async function prepareLeave(late: () => boolean, asked: LeaveRequest): Promise<LeaveResult> {
    const [changingProfile = true, preserveDrafts = false, exporting = false, mainWindow = false] = asked
    if (!leave.current()) await mounted.promise
    const handler = leave.current()
    if (!handler) return NOT_READY
    const result = await handler(changingProfile, preserveDrafts, exporting)
    if (!result.ok || late()) return result
    await Promise.allSettled([
      ...[...searches].map(id => ipc.invoke('schedule:cancelSearch', id)),
      ...(mainWindow && !exporting ? [ipc.invoke('images:cancelUploads')] : []),
    ])
    while (pending.size > 0 && !late()) await Promise.all(pending)
    return result
  }

  ipc.on('account:prepareLeave', async (_event, id: unknown, ...asked: LeaveRequest) => {
    if (typeof id !== 'string') return
    let isLate = false
    const result = await Promise.race([
      prepareLeave(() => isLate, asked).catch(error => ({
        ok: false,
        reason: errorMessage(error),
      })),
      pause(PATIENCE_MS).then(() => {
        isLate = true
        return leave.current() ? UNFINISHED : NOT_READY
      }),
    ])
    // Expected to fail when the round has already ended.
    await ipc.invoke('account:leaveAck', id, result).catch(() => {})
  })

  const on =
    (channel: string) =>
    (listener: Listener): Unsubscribe =>
      subscribe(ipc, channel, listener)

  const requests = Object.fromEntries(
    Object.entries(methods).map(([namespace, names]) => [
      namespace,
      Object.fromEntries(
        Object.entries(names).map(([name, awaited]) => [
          name,
          (...args: unknown[]) => {
            const channel = `${namespace}:${name}`
            return awaited ? invoke(channel, ...args) : ipc.invoke(channel, ...args)
          },
        ]),
      ),
    ]),
  )

  return {
    ...requests,
    platform: platform === 'win32' ? 'windows' : 'macos',
    data: { onChanged: on('data:changed') },
    settings: { onOpen: settings },
    edit: {
      onStep: on('edit:step'),
      stepInField: (step: string) => ipc.invoke('edit:stepInField', step),
    },
    account: {
      ...requests.account,
      onChanged: on('account:changed'),
      onPrepareLeave(handler: LeaveHandler) {
        mounted.resolve()
        return leave.set(handler)
      },
    },
    sync: { ...requests.sync, onChanged: on('sync:changed') },
    updates: { ...requests.updates, onChanged: on('updates:changed') },
    activity: { ...requests.activity, onChanged: on('activity:changed') },
    schedule: { ...requests.schedule, searchBatch },
    workspaces: {
      ...requests.workspaces,
      pickFile: (folder = false) => invoke('workspaces:pickFile', folder),
    },
    floating: {
      ...requests.floating,
      reveal: (stopTimer = false) => invoke('floating:reveal', stopTimer),
      onCollapsed: on('floating:collapsed'),
      onReveal: reveal,
    },
  } as unknown as OrvanelApi
}

function subscribe(ipc: IpcRenderer, channel: string, listener: Listener): Unsubscribe {
  const relay = (_event: unknown, ...args: unknown[]) => listener(...(args as never[]))
  ipc.on(channel, relay)
  // Returns nothing: `removeListener` returns `ipc`, which must not reach the page.
  return () => void ipc.removeListener(channel, relay)
}

/** Holds one registration. Unregistering does nothing once another registration has replaced it. */
function slot<Handler>() {
  let held: Handler | null = null
  return {
    current: () => held,
    set(handler: Handler): Unsubscribe {
      held = handler
      return () => {
        if (held === handler) held = null
      }
    },
  }
}

/** An event with one listener. The last event that arrived without a listener is delivered on subscribing. */
function heldEvent<Handler extends Listener>(ipc: IpcRenderer, channel: string) {
  const listener = slot<Handler>()
  let waiting: unknown[] | null = null
  ipc.on(channel, (_event, ...args) => {
    const current = listener.current()
    if (current) current(...(args as never[]))
    else waiting = args
  })
  return (handler: Handler): Unsubscribe => {
    const remove = listener.set(handler)
    const missed = waiting
    waiting = null
    if (missed) handler(...(missed as never[]))
    return remove
  }
}

const pause = (ms: number) => new Promise(done => setTimeout(done, ms))
