import { type ReactNode, useEffect, useRef } from 'react'
import { mouseRests } from '../ui/pointer.ts'

/**
 * When its content gets lower by itself, it keeps its height until the mouse rests: the next click may be aimed at the board
 * below.
 */
export function HeldHeight({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = box.current!
    let height = 0
    const observer = new ResizeObserver(() => {
      if (element.offsetHeight < height && !element.contains(document.activeElement)) {
        element.style.minHeight = `${height}px`
        mouseRests().then(() => {
          element.style.minHeight = ''
          height = element.offsetHeight
        })
      }
      height = element.offsetHeight
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return <div ref={box}>{children}</div>
}
