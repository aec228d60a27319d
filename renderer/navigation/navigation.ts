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

/** A partial route, with initial values for the new visit's memory. */
export type RoutePatch = Partial<Route> & { memory?: Record<string, unknown> }

/** Where to go, or a function that works it out; null cancels the navigation. */
export type NavigationTarget = RoutePatch | (() => RoutePatch | null | Promise<RoutePatch | null>)

/** The navigation API for screens of the main window. Other windows have none. */
export interface Navigation {
  visit: Visit
  /** Whether the rendered visit is still the current one. */
  isCurrent(): boolean
  /** Whether the current visit was reached by a step back or forward. */
  restoring: boolean
  back: boolean
  forward: boolean
  disabled: boolean
  navigating: boolean
  move(direction: -1 | 1): void
  /** Runs the screens' checks first, or with `itemOnly` only the open item's. True if the window navigated. */
  navigate(target: NavigationTarget, itemOnly?: boolean): Promise<boolean>
  /** Changes the current visit's route, without checks and without a new history entry. */
  replace(patch: Partial<Route>): void
}

export const NavigationContext = createContext<Navigation | null>(null)

export const useNavigation = (): Navigation | null => useContext(NavigationContext)

type Next<Value> = Value | ((previous: Value) => Value)

/**
 * Like `useState`, but stored in the current visit, so going back restores it. A late write for a visit that has been
 * left is ignored. Outside the main window this is ordinary state.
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

/** Makes every `useVisitScroll` save its position. Call it before a visit is left or copied. */
export const captureNavigation = (): boolean => document.dispatchEvent(new Event(CAPTURE))

export interface ScrollPlace {
  top: number
  left: number
}

/** How an element's place is read and restored. */
export interface ScrollKeeper {
  read(scrolled: HTMLElement): ScrollPlace
  restore(scrolled: HTMLElement, place: ScrollPlace): void
}

const byOffset: ScrollKeeper = {
  read: ({ scrollTop: top, scrollLeft: left }) => ({ top, left }),
  // The browser clamps the position to the scrollable range.
  restore: (scrolled, { top, left }) => scrolled.scrollTo({ top, left, behavior: 'instant' }),
}

/** Saves an element's scroll position in the visit, and restores it once the content is `ready`. */
export function useVisitScroll(
  element: RefObject<HTMLElement | null>,
  key: string,
  ready = true,
  keeper: ScrollKeeper = byOffset,
): void {
  const visit = useNavigation()?.visit
  const restored = useRef('')

  useLayoutEffect(() => {
    const scrolled = element.current
    if (!scrolled || !visit || !ready) return
    const memoryKey = `scroll:${key}`
    const place = `${visit.id} ${key}`
    if (restored.current !== place) {
      restored.current = place
      const remembered = visit.memory.get(memoryKey) as ScrollPlace | undefined
      if (remembered) keeper.restore(scrolled, remembered)
    }

    const remember = () => {
      visit.memory.set(memoryKey, keeper.read(scrolled))
    }
    scrolled.addEventListener('scroll', remember, { passive: true })
    document.addEventListener(CAPTURE, remember)
    return () => {
      scrolled.removeEventListener('scroll', remember)
      document.removeEventListener(CAPTURE, remember)
    }
  })
}

/** Focuses an element when its visit is restored by back or forward, unless the user is typing. */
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
