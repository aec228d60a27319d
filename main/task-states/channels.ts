import { calls } from '#main/ipc/channel.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { TaskStateService } from './task-state-service.ts'

const STATES: TableName[] = ['task_states', 'items']

export const taskStateChannels = ({ taskStates }: { taskStates: TaskStateService }) => ({
  taskStates: {
    list: calls(taskStates, 'list'),
    create: calls(taskStates, 'create', { changes: STATES }),
    rename: calls(taskStates, 'rename', { changes: STATES }),
    move: calls(taskStates, 'move', { changes: STATES }),
    remove: calls(taskStates, 'remove', { changes: STATES }),
    setLabels: calls(taskStates, 'setLabels', { changes: ['workspaces'] }),
    setHiddenFields: calls(taskStates, 'setHiddenFields', { changes: ['workspaces'], whileLeaving: true }),
  },
})
