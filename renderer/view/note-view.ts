import {
  noteViewConfig,
  readNoteViewConfig,
  type NoteViewConfig as SavedNoteView,
} from '#shared/records/saved-view.ts'
import { remember, remembered } from './window-storage.ts'

/** What the notes page shows, as this window stores it. Saved views have no tag. */
export type NoteViewConfig = SavedNoteView & { tag?: string }

export const DEFAULT_NOTE_VIEW: NoteViewConfig = {
  layout: 'list',
  where: 'all',
  group: 'none',
  category: 'all',
  sort: 'created',
}

/** The view without categories, by which older versions filtered and grouped. */
export const visibleNoteView = (view: NoteViewConfig): NoteViewConfig => ({
  ...view,
  category: 'all',
  group: view.group === 'category' ? 'none' : view.group,
})

/** The visible view. An old preset, notes without a category by last edit, becomes the one for all notes. */
export function visibleNoteSelection(view: NoteViewConfig): NoteViewConfig {
  const oldPreset = view.where === 'all' && view.category === 'none' && view.sort === 'updated'
  return { ...visibleNoteView(view), ...(oldPreset && { sort: 'created' }) }
}

const STORED = 'orvanel.noteView.v1'

export function readNoteView(): NoteViewConfig {
  try {
    const { tag, ...view } = JSON.parse(remembered(STORED) ?? '{}')
    const shown = visibleNoteSelection(readNoteViewConfig(view))
    return typeof tag === 'string' && tag.length >= 1 && tag.length <= 100 ? { ...shown, tag } : shown
  } catch {
    return DEFAULT_NOTE_VIEW
  }
}

export function saveNoteView(view: NoteViewConfig): void {
  const { tag, ...shown } = visibleNoteView(view)
  try {
    const stored = JSON.parse(noteViewConfig(shown))
    remember(STORED, JSON.stringify({ ...stored, ...(tag && { tag }) }))
  } catch {
    // An invalid view isn't stored; the last valid one stays.
  }
}

/** Equal for views that show the same notes in the same way. */
export function noteViewFingerprint(view: NoteViewConfig): string {
  const { layout, where, group, sort, tag = '' } = visibleNoteView(view)
  return JSON.stringify([layout, where, group, sort, tag])
}
