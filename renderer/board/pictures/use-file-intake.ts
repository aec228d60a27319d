import { type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { isImagePasteTarget } from '../../images/paste-target.ts'

/** With an item as a page, the whole board is hidden. */
const OPEN_ITEM = 'dialog, .item-detail, .vesk-body:has(.board.is-page)'

/** Handles files dropped on the board or on the empty space below it. Returns true while files are dragged over it. */
export function useFileDrop(inside: RefObject<Element | null>, onFiles: (files: File[]) => void): boolean {
  const [over, setOver] = useState(false)
  const receive = useEffectEvent(onFiles)

  useEffect(() => {
    const area = inside.current!.closest<HTMLElement>('.vesk-body')!
    const listening = new AbortController()
    const on = (type: `drag${'enter' | 'leave' | 'over'}` | 'drop', handle: (data: DataTransfer) => void) => {
      const listener = (drag: DragEvent) => {
        if (!drag.dataTransfer?.types.includes('Files')) return
        drag.preventDefault()
        drag.stopPropagation()
        // An open item takes no pictures, and may hide the board, where they would go.
        if ((drag.target as Element).closest(OPEN_ITEM)) drag.dataTransfer.dropEffect = 'none'
        else handle(drag.dataTransfer)
      }
      area.addEventListener(type, listener, { signal: listening.signal })
    }
    // `dragenter` and `dragleave` fire for each element inside. The pointer has left the board when they are balanced.
    let depth = 0
    const setDepth = (next: number) => {
      depth = Math.max(0, next)
      setOver(depth > 0)
      area.toggleAttribute('data-dropping', depth > 0)
    }
    on('dragenter', () => setDepth(depth + 1))
    on('dragleave', () => setDepth(depth - 1))
    on('dragover', data => {
      data.dropEffect = 'copy'
    })
    on('drop', data => {
      setDepth(0)
      receive([...data.files])
    })
    // Removed elements fire no `dragleave`. But `pointermove` fires only when no drag is in progress.
    area.addEventListener('pointermove', () => depth > 0 && setDepth(0), { signal: listening.signal })
    return () => {
      listening.abort()
      setDepth(0)
    }
  }, [inside])
  return over
}

/** Handles pictures pasted anywhere in the window, unless a text field has the focus or a dialog is open. */
export function usePastedImages(onFiles: (files: File[]) => void): void {
  const receive = useEffectEvent(onFiles)
  useEffect(() => {
    function onPaste(paste: ClipboardEvent) {
      const typing = isImagePasteTarget(paste.target) || isImagePasteTarget(document.activeElement)
      if (paste.defaultPrevented || typing || document.querySelector('dialog[open]')) return
      const files = [...(paste.clipboardData?.files ?? [])].filter(({ type }) => type.startsWith('image/'))
      if (files.length === 0) return
      paste.preventDefault()
      receive(files)
    }
    window.addEventListener('paste', onPaste)
    return () => window.removeEventListener('paste', onPaste)
  }, [])
}
