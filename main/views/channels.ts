import { calls } from '#main/ipc/channel.ts'
import type { NoteViewService, TaskViewService } from './saved-view-service.ts'

export interface ViewChannelDeps {
  taskViews: TaskViewService
  noteViews: NoteViewService
}

export const viewChannels = ({ taskViews, noteViews }: ViewChannelDeps) => ({
  taskViews: {
    list: calls(taskViews, 'list'),
    save: calls(taskViews, 'save', { changes: ['task_views'] }),
    remove: calls(taskViews, 'remove', { changes: ['task_views'] }),
  },
  noteViews: {
    list: calls(noteViews, 'list'),
    save: calls(noteViews, 'save', { changes: ['note_views'] }),
    remove: calls(noteViews, 'remove', { changes: ['note_views'] }),
  },
})
