import { remember, remembered } from '../view/window-storage.ts'

const foldedKey = (workspaceId: string) => `veskCollapsed:${workspaceId}`

/** The task lists of a vesk that are folded in this window. */
export function readFolded(workspaceId: string): Set<string> {
  try {
    const keys: unknown = JSON.parse(remembered(foldedKey(workspaceId)) ?? '[]')
    if (Array.isArray(keys) && keys.every(key => typeof key === 'string')) return new Set(keys)
  } catch {
    // Folding is a convenience: what can't be read folds nothing.
  }
  return new Set()
}

export const rememberFolded = (workspaceId: string, keys: ReadonlySet<string>): void =>
  remember(foldedKey(workspaceId), JSON.stringify([...keys]))
