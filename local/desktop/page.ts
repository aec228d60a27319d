// Runs in every window's page before its own scripts: Electron's side of the bridge, for the preload script.
import { type Codec, makeCodec, pieces } from './codec.ts'

/** The source text of the init script: the preload script, wrapped in the page's part of this stand-in. */
export const pageSource = (preload: string, forPerson: boolean): string =>
  `(${startPage})((${makeCodec})(), ${pieces}, (require, exports, module) => {${preload}\n}, ${forPerson})`

type Listener = (event: unknown, ...args: unknown[]) => void
type Preload = (require: (name: string) => unknown, exports: object, module: object) => void

/** Sent as source text, so it can use only its arguments and the page's globals. */
function startPage(codec: Codec, cut: typeof pieces, preload: Preload, forPerson: boolean): void {
  const page = window as unknown as Record<string, unknown>
  const post = page.__desktopOut as ((piece: string) => void) | undefined
  delete page.__desktopOut
  if (window !== window.top || !post) return

  // Electron copies binary data very fast. Converting megabytes to text at once would freeze the page, so
  // that is done in parts between its other tasks, and later messages wait for it.
  const BYTES = `bytes-${Math.random()}`
  const PIECE = 49_152 // a multiple of 3, so that the parts can be joined as base64
  let backlog: Promise<void> | null = null
  const sendSlowly = async (texts: string[], binaries: Uint8Array[]) => {
    for (const [index, bytes] of binaries.entries()) {
      post(`+${texts[index]}`)
      for (let at = 0; at < bytes.length; at += PIECE) {
        post(`+${bytes.subarray(at, at + PIECE).toBase64()}`)
        await scheduler.postTask(() => {})
      }
    }
    for (const piece of cut(texts.at(-1)!)) post(piece)
  }
  const send = (...frame: unknown[]): void => {
    const binaries: Uint8Array[] = []
    const text = codec.encode(frame, bytes => {
      binaries.push(bytes) // the bridge has copied them already
      return BYTES
    })
    // Without binary data, the message has been sent when the call returns.
    if (!backlog && binaries.length === 0) return void sendSlowly([text], [])
    const sent = Promise.resolve(backlog).then(() => sendSlowly(text.split(BYTES), binaries))
    backlog = sent
    void sent.then(() => {
      if (backlog === sent) backlog = null
    })
  }

  let count = 0
  const calls = new Map<number, [(value: unknown) => void, (error: Error) => void]>()
  const listeners = new Map<string, { listener: Listener; once: boolean }[]>()
  const add = (channel: string, listener: Listener, once: boolean) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { listener, once }])
    return ipcRenderer
  }
  const remove = (channel: string, listener: Listener) => {
    const kept = (listeners.get(channel) ?? []).filter(entry => entry.listener !== listener)
    listeners.set(channel, kept)
    return ipcRenderer
  }
  const ipcRenderer = {
    send: (channel: string, ...args: unknown[]) => send('send', channel, args),
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        count += 1
        calls.set(count, [resolve, reject])
        send('invoke', count, channel, args)
      }),
    on: (channel: string, listener: Listener) => add(channel, listener, false),
    addListener: (channel: string, listener: Listener) => add(channel, listener, false),
    once: (channel: string, listener: Listener) => add(channel, listener, true),
    off: remove,
    removeListener: remove,
    removeAllListeners(channel: string) {
      listeners.delete(channel)
      return ipcRenderer
    },
  }

  let part = ''
  Object.defineProperty(page, '__desktopIn', {
    value(piece: string) {
      part += piece.slice(1)
      if (piece[0] === '+') return
      const [kind, key, value] = codec.decode(part) as [string, unknown, unknown]
      part = ''
      if (kind === 'event') {
        const channel = key as string
        for (const { listener, once } of listeners.get(channel) ?? []) {
          if (once) remove(channel, listener)
          listener({ sender: ipcRenderer, ports: [] }, ...(value as unknown[]))
        }
        return
      }
      const call = calls.get(key as number)
      calls.delete(key as number)
      if (kind === 'value') call?.[0](value)
      else call?.[1](new Error(value as string))
    },
  })

  // Like Electron's bridge: values are copied, functions are passed on, and only the exposed object itself is frozen.
  const cross = (v: unknown, seen = new Map<unknown, unknown>()): unknown => {
    if (seen.has(v)) return seen.get(v)
    if (typeof v === 'function') return (...args: unknown[]) => cross(v(...args.map(x => cross(x))))
    if (v instanceof Promise)
      return v.then(
        value => cross(value),
        error => {
          throw cross(error)
        },
      )
    const plain = Object.prototype.toString.call(v) === '[object Object]'
    if (v instanceof Uint8Array) return v.slice()
    if (!plain && !Array.isArray(v)) return v === Object(v) ? codec.decode(codec.encode(v)) : v
    const [from, copy] = [v as Record<string, unknown>, (plain ? {} : []) as Record<string, unknown>]
    seen.set(v, copy)
    for (const key of Object.keys(from)) copy[key] = cross(from[key], seen)
    return copy
  }
  const freeze = (v: unknown): unknown => {
    if (v && typeof v === 'object') for (const x of Object.values(Object.freeze(v))) freeze(x)
    return v
  }
  const electron = {
    ipcRenderer,
    contextBridge: {
      exposeInMainWorld: (key: string, api: unknown) =>
        void Object.defineProperty(page, key, { value: freeze(cross(api)), enumerable: true }),
    },
    // Only Electron knows the path of a dropped file; a page in Chromium knows only its name.
    webUtils: { getPathForFile: (file: File) => (file as { path?: string }).path ?? '' },
  }

  // The local cloud needs no network, but Chromium would report "offline" on a machine without one.
  Object.defineProperty(navigator, 'onLine', { value: true, configurable: true })

  window.open = url => {
    send('open', new URL(url ?? '', location.href).href)
    return null
  }
  window.Notification = class extends Notification {
    constructor(title: string, options: NotificationOptions = {}) {
      super(title, options)
      if (Notification.permission === 'granted') send('notify', { title, body: options.body })
    }
  }
  addEventListener('click', event => {
    const link = (event.target as Element).closest?.<HTMLAnchorElement>('a[target=_blank]')
    if (!link) return
    event.preventDefault()
    window.open(link.href)
  })
  // As in Electron, there is no built-in context menu: the app gets the event.
  addEventListener('contextmenu', event => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const target = event.target as HTMLElement
    const field = target.matches('input, textarea') ? (target as HTMLInputElement) : null
    const selectionText = field
      ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
      : String(getSelection())
    const isEditable = target.isContentEditable || (!!field && !field.readOnly && !field.disabled)
    send('context-menu', {
      x: event.clientX,
      y: event.clientY,
      linkURL: target.closest<HTMLAnchorElement>('a[href]')?.href ?? '',
      selectionText,
      isEditable,
      // Chromium's spelling checker can't be used from here.
      misspelledWord: '',
      dictionarySuggestions: [],
      editFlags: { canCut: isEditable && !!selectionText, canCopy: !!selectionText, canPaste: isEditable },
    })
  })
  for (const name of ['focus', 'blur']) {
    addEventListener(name, event => {
      if (event.target === window) send(name)
    })
  }
  // The application menu's shortcuts: as in Electron, they get the keys that the page hasn't handled.
  addEventListener('keydown', event => {
    if (event.defaultPrevented || !(event.ctrlKey || event.metaKey || event.altKey || /^F\d/.test(event.key)))
      return
    const { key, code, shiftKey: shift, ctrlKey: control, altKey: alt, metaKey: meta } = event
    send('key', { key, code, shift, control, alt, meta })
    // Blocks Chromium's own shortcuts: new window, reload, print, find, zoom … Copy, paste, undo and close stay.
    if (forPerson && (/^F\d/.test(key) || ((control || meta) && /^[dfghjnoprstu+=0,-]$/i.test(key)))) {
      event.preventDefault()
    }
  })

  if (forPerson) {
    let place = ''
    setInterval(() => {
      // A page gets an event when it is resized, but not when it is moved.
      const now = { x: screenX, y: screenY, width: outerWidth, height: outerHeight }
      const text = JSON.stringify(now)
      if (place && place !== text) send('bounds', now)
      place = text
    }, 250)
    // The window's own close button: Chromium first asks the page, which always refuses, and `close` decides.
    let leaving = false
    const { navigation } = page as { navigation?: EventTarget }
    navigation?.addEventListener('navigate', event => {
      leaving = !(event as Event & { hashChange: boolean }).hashChange
    })
    addEventListener('beforeunload', event => {
      if (!leaving) event.preventDefault()
    })
  }

  const exports = {}
  preload(
    name => {
      if (name === 'electron') return electron
      throw new Error(`module not found: ${name}`)
    },
    exports,
    { exports },
  )
}
