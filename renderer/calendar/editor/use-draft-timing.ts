import { useMemo } from 'react'
import type { Timing } from '../entries/entry.ts'
import { draftTiming, type EditorState } from '../model/editor-form.ts'

/** The editor's unsaved times. The same object until they change, so that typing a title doesn't render the grid. */
export function useDraftTiming(editor: EditorState | null, zone: string): Timing | null {
  const { allDay = false, start, end } = (editor && draftTiming(editor, zone)) ?? {}
  return useMemo(() => (start && end ? { allDay, start, end } : null), [allDay, start, end])
}
