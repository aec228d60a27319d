import type { CalendarModel } from './model/calendar-model.ts'
import type { EditorState } from './model/editor-form.ts'
import type { CalendarState } from './model/state.ts'

/** What each part of the page gets: the state to draw, and the model to act on. */
export interface PageProps {
  model: CalendarModel
  state: CalendarState
}

export interface EditorProps extends PageProps {
  editor: EditorState
}
