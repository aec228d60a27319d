import type { CalendarModel } from './model/calendar-model.ts'
import type { EditorState } from './model/editor-form.ts'
import type { CalendarState } from './model/state.ts'

/** The props of each part of the page: the state to render, and the model with its actions. */
export interface PageProps {
  model: CalendarModel
  state: CalendarState
}

export interface EditorProps extends PageProps {
  editor: EditorState
}
