import { useRef, useState } from 'react'
import { LineQueue } from './line-queue.ts'
import { entryPause, pointerReleased } from './pointer.ts'
import { rendered } from './rendered.ts'
import { useLatest } from './use-latest.ts'

interface AddFieldOptions {
  /** Stores a name. Returns false if it is refused. */
  store: (name: string) => Promise<boolean>
  /** The error of the last write, and the function that sets it. */
  error: string
  fail: (error: string) => void
  /** What Enter does in the empty field, unless it is a slip. `store` refuses the empty name, with its reason. */
  onEmpty?: 'close' | 'store'
}

/**
 * The text of a field that an add button opens for the name of something new. Enter empties the field at once, since the
 * next name often follows, and it closes when nothing more is typed. A refused name returns to it.
 */
export function useAddField(options: AddFieldOptions) {
  /** Null while the field is closed. Each edit creates a new object. */
  const [field, setField] = useState<{ text: string } | null>(null)
  const current = useRef(field)
  const [waiting, setWaiting] = useState<string[]>([])
  const latest = useLatest(options)
  const [names] = useState(
    () =>
      new LineQueue<string>(store, {
        isEmpty: () => !current.current?.text.trim(),
        show: type,
        keep: setWaiting,
      }),
  )

  function set(field: { text: string } | null) {
    current.current = field
    setField(field)
  }
  function type(text: string) {
    set({ text })
  }

  async function store(name: string): Promise<boolean> {
    const { error, store, fail } = latest.current
    const stored = await store(name)
    // The error of a refused name stays until the name has returned to the field.
    if (stored && names.refused) fail(error)
    // The next name is stored with the functions of the new render.
    await rendered()
    return stored
  }

  /** Closes the field, unless something was typed or a refused name has returned since it was emptied. */
  function close(emptied: typeof field) {
    if (emptied === current.current) set(null)
  }

  /** Handles Enter. Resolves when the name is stored or refused. */
  async function enter(): Promise<void> {
    const text = current.current?.text
    if (!text?.trim()) return names.isSlip ? undefined : enterEmpty()
    const emptied = { text: '' }
    set(emptied)
    names.add(text, entryPause).then(() => close(emptied))
    await names.idle()
  }

  async function enterEmpty(): Promise<void> {
    const { onEmpty, store } = latest.current
    if (onEmpty === 'close') cancel()
    if (onEmpty !== 'store') return
    // A new edit: a press on a button beside the field must not close it.
    type('')
    await store('')
  }

  /** Stores the text, and closes the field. */
  async function finish(): Promise<void> {
    const left = current.current
    if (left?.text.trim()) {
      set(null)
      await names.add(left.text)
    } else {
      // Closing it may move what is being clicked.
      await pointerReleased()
      names.offer()
      // A reason why the empty name was refused goes with the field.
      if (left === current.current) cancel()
    }
  }

  /** Closes the field without storing its text. */
  function cancel() {
    set(null)
    latest.current.fail('')
    names.offer()
  }

  return {
    /** Null while the field is closed. It stays open while names are being stored, since a refused one returns to it. */
    text: field?.text ?? (waiting.length > 0 ? '' : null),
    /** All that isn't stored yet, one name a line. */
    unsaved: [...waiting, field?.text ?? ''].filter(name => name.trim()).join('\n'),
    /** Also to be called when the open field is pressed: it then stays open. */
    open() {
      type(current.current?.text ?? '')
      names.opened()
    },
    type,
    enter,
    finish,
    cancel,
  }
}
