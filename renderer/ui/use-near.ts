import { type RefObject, useEffect, useState } from 'react'

/** The scrolling areas of the main window: a vesk's body, the calendar's lists, or the trash. */
const SCROLLER = '.vesk-body, .cal-results, .cal-tasks, .trash'

/** Turns true, and stays so, once the element is within one screen's height of what its page shows. */
export function useNear(element: RefObject<Element | null>, atOnce = false): boolean {
  const [reached, setReached] = useState(false)
  const near = atOnce || reached
  useEffect(() => {
    if (near) return
    const watched = element.current!
    const observer = new IntersectionObserver(
      changes => {
        if (changes.some(change => change.isIntersecting)) setReached(true)
      },
      { root: watched.closest(SCROLLER), rootMargin: '100% 0px' },
    )
    observer.observe(watched)
    return () => observer.disconnect()
  }, [element, near])
  return near
}
