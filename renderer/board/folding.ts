import { remember, remembered } from '../view/window-storage.ts'

const foldedKey = (workspaceId: string) => `veskCollapsed:${workspaceId}`

/** The keys of a vesk's folded task lists, from localStorage. */
export function readFolded(workspaceId: string): Set<string> {
  try {
    const keys: unknown = JSON.parse(remembered(foldedKey(workspaceId)) ?? '[]')
    if (Array.isArray(keys) && keys.every(key => typeof key === 'string')) return new Set(keys)
  } catch {
    // If the stored value is invalid, nothing is folded.
  }
  return new Set()
}

export const rememberFolded = (workspaceId: string, keys: ReadonlySet<string>): void =>
  remember(foldedKey(workspaceId), JSON.stringify([...keys]))
