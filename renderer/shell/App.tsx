import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { AccountControl } from '../account/AccountControl.tsx'
import { EntryScreen } from '../entry/EntryScreen.tsx'
import { onBinned } from '../navigation/binned-items.ts'
import { ChecksContext } from '../navigation/checks.ts'
import { currentVisit, moveVisit } from '../navigation/history.ts'
import { type Navigation, NavigationContext } from '../navigation/navigation.ts'
import { createMainWindow } from './main-window.ts'
import { COMPACT_PX } from './sidebar-state.ts'
import { handleWindowKey } from './window-keys.ts'
import { busy } from './window-state.ts'

/** The main window: the entry screen until the account's data is open, then the workbench. */
export function App() {
  const [main] = useState(createMainWindow)
  const [layout, setLayout] = useState<typeof import('./Workbench.tsx') | null>(null)
  const { store, navigator, follower } = main
  const state = useSyncExternalStore(store.subscribe, store.get)
  const { account, loaded, dataReady, bootError, history, restoredVisitId } = state

  useEffect(() => {
    const { get, set } = store
    const listening = new AbortController()
    const on = (name: string, act: (event: Event) => void) =>
      window.addEventListener(name, act, { signal: listening.signal })
    const measure = () => set({ compact: window.innerWidth <= COMPACT_PX })
    const picked = () => {
      if (!get().userPicked) set({ userPicked: true })
    }
    measure()
    on('resize', measure)
    on('keydown', press => handleWindowKey(press as KeyboardEvent, main))
    on('paste', picked)
    on('drop', drop => {
      if ((drop as DragEvent).dataTransfer?.types.includes('Files')) picked()
    })
    const stops = [
      follower.start(),
      orvanel.account.onPrepareLeave(main.handleLeave),
      onBinned(binned => set({ binned })),
      () => listening.abort(),
    ]
    main.boot()
    return () => {
      for (const stop of stops) stop()
    }
  }, [main, store, follower])

  // The workbench is most of the code. It loads while the lists are read, after the entry screen is painted.
  useEffect(() => {
    if (dataReady) import('./Workbench.tsx').then(setLayout)
  }, [dataReady])

  const open = loaded && dataReady && account !== null
  useEffect(() => {
    if (open) return orvanel.floating.onReveal(main.openers.revealFloating)
  }, [open, main])

  const disabled = busy(state)
  const { navigating } = state
  const navigation = useMemo<Navigation>(() => {
    const visit = currentVisit(history)
    return {
      visit,
      isCurrent: () => currentVisit(store.get().history).memory === visit.memory,
      restoring: restoredVisitId === visit.id,
      back: moveVisit(history, -1) !== history,
      forward: moveVisit(history, 1) !== history,
      disabled,
      navigating,
      move: navigator.moveHistory,
      navigate: navigator.navigate,
      replace: navigator.replace,
    }
  }, [history, restoredVisitId, disabled, navigating, navigator, store])

  if (!open || !layout) {
    return (
      <EntryScreen account={account} loaded={loaded && !open} error={bootError} onRetry={main.boot}>
        {account && <AccountControl status={account} sync={null} />}
      </EntryScreen>
    )
  }
  return (
    <NavigationContext value={navigation}>
      <ChecksContext value={main.checks}>
        <layout.Workbench main={main} state={state} account={account} />
      </ChecksContext>
    </NavigationContext>
  )
}
