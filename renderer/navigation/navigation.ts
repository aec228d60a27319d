import {
  createContext,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useInsertionEffect,
  useLayoutEffect,
  useReducer,
  useRef,
  useState,
} from 'react'
import { TYPING } from '../ui/keys.ts'
import type { Route, Visit, VisitMemory } from './history.ts'

/** A part of a route, with what the visit it leads to is to remember from the start. */
export type RoutePatch = Partial<Route> & { memory?: Record<string, unknown> }

/** Where to go, or a way to find out; null calls the navigation off. */
export type NavigationTarget = RoutePatch | (() => RoutePatch | null | Promise<RoutePatch | null>)

/** How the screens of the main window move it. Other windows have none. */
export interface Navigation {
  visit: Visit
  /** Whether the visit that was drawn is still the current one. */
  isCurrent(): boolean
  /** Whether the current visit was reached by a step back or forward. */
  restoring: boolean
  back: boolean
  forward: boolean
  disabled: boolean
  navigating: boolean
  move(direction: -1 | 1): void
  /** Asks the open screens first, or only the open item's detail; true when the window has moved. */
  navigate(target: NavigationTarget, itemOnly?: boolean): Promise<boolean>
  /** Corrects what the current visit shows, without asking and without a stop of its own. */
  replace(patch: Partial<Route>): void
}

export const NavigationContext = createContext<Navigation | null>(null)

export const useNavigation = (): Navigation | null => useContext(NavigationContext)

type Next<Value> = Value | ((previous: Value) => Value)

/**
 * State that the current visit remembers: going back brings it back. A write that comes late, for a visit that
 * has been left, is dropped. Outside the main window this is ordinary state.
 */
export function useVisitState<Value>(
  key: string,
  initial: Value | (() => Value),
  ownVisit?: Visit,
): [value: Value, set: (next: Next<Value>) => void] {
  const navigation = useNavigation()
  const memory = (ownVisit ?? navigation?.visit)?.memory
  const [, redraw] = useReducer((drawn: number) => drawn + 1, 0)
  const [plain, setPlain] = useState(() => (memory ? undefined : resolve(initial)))
  if (memory && !memory.has(key)) memory.set(key, resolve(initial))

  // Set before any other effect runs, since those may already write.
  const drawn = useRef<VisitMemory | null>(null)
  useInsertionEffect(() => {
    drawn.current = memory ?? null
    return () => {
      drawn.current = null
    }
  }, [memory])

  const set = useCallback(
    (next: Next<Value>) => {
      if (!memory) return setPlain(previous => resolve(next, previous as Value))
      if (drawn.current !== memory) return
      memory.set(key, resolve(next, memory.get(key) as Value))
      redraw()
    },
    [memory, key],
  )
  return [(memory ? memory.get(key) : plain) as Value, set]
}

function resolve<Value, Given extends unknown[]>(
  next: Value | ((...given: Given) => Value),
  ...given: Given
) {
  return typeof next === 'function' ? (next as (...given: Given) => Value)(...given) : next
}

const CAPTURE = 'orvanel:capture-navigation'

/** Has every scrolled element note its place; to be called before a visit is left or copied. */
export const captureNavigation = (): boolean => document.dispatchEvent(new Event(CAPTURE))

/**
 * Brings an element back to where the visit left it, once its content is `ready`, and remembers where it is
 * scrolled to.
 */
export function useVisitScroll(element: RefObject<HTMLElement | null>, key: string, ready = true): void {
  const visit = useNavigation()?.visit
  const restored = useRef('')

  useLayoutEffect(() => {
    const scrolled = element.current
    if (!scrolled || !visit || !ready) return
    const memoryKey = `scroll:${key}`
    const place = `${visit.id} ${key}`
    if (restored.current !== place) {
      restored.current = place
      const left = visit.memory.get(memoryKey) as ScrollPlace | undefined
      // The browser keeps a position within what there is to scroll.
      if (left) scrolled.scrollTo({ ...left, behavior: 'instant' })
    }

    const remember = () => {
      visit.memory.set(memoryKey, { top: scrolled.scrollTop, left: scrolled.scrollLeft })
    }
    scrolled.addEventListener('scroll', remember, { passive: true })
    document.addEventListener(CAPTURE, remember)
    return () => {
      scrolled.removeEventListener('scroll', remember)
      document.removeEventListener(CAPTURE, remember)
    }
  })
}

interface ScrollPlace {
  top: number
  left: number
}

/** Moves the focus to an element when a step back or forward brought its visit back, unless the user is typing. */
export function useVisitFocus(element: RefObject<HTMLElement | null>, ready = true): void {
  const navigation = useNavigation()
  const handled = useRef<VisitMemory | null>(null)

  useEffect(() => {
    if (!navigation?.restoring || !ready || !element.current) return
    if (handled.current === navigation.visit.memory) return
    handled.current = navigation.visit.memory
    if (!document.activeElement?.closest(TYPING)) element.current.focus({ preventScroll: true })
  })
}
