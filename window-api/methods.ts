import type { Served } from '#main/app/served.ts'

/** Whether a leave waits for the answer. */
type Methods = { [Name in keyof Served]: Record<keyof Served[Name], boolean> }

const all = <Name extends string>(names: Name[], awaits: boolean) =>
  Object.fromEntries(names.map(name => [name, awaits])) as Record<Name, boolean>

/** Requests that change something: a leave waits until they have ended. */
const awaited = <Name extends string>(...names: Name[]) => all(names, true)

/**
 * Requests that a leave must not wait for: those that only read, since a server may never answer; those whose
 * work the next launch repeats; and those that begin or end a leave themselves.
 */
const unawaited = <Name extends string>(...names: Name[]) => all(names, false)

/**
 * Every request by name: the bridge builds its record from them before the page runs. A request that `main/`
 * serves and this list lacks is a type error.
 */
export const methods: Methods = {
  account: unawaited(
    'status',
    'signIn',
    'cancelSignIn',
    'signOut',
    'exportData',
    'deleteAccount',
    'leaveAgain',
    'adoption',
    'adopt',
  ),
  updates: unawaited('status', 'check', 'install'),
  appearance: unawaited('get', 'set'),
  language: unawaited('get', 'set'),
  items: {
    ...unawaited(
      'listTimeboxes',
      'listSections',
      'calendarTasks',
      'list',
      'get',
      'listRoom',
      'listRoomNotes',
      'trashed',
      'candidates',
      'listChanges',
      'searchTasks',
      'taskTitles',
    ),
    ...awaited(
      'setTags',
      'saveTimebox',
      'removeTimebox',
      'setNoteCategory',
      'setPriority',
      'setDeadline',
      'createSection',
      'renameSection',
      'removeSection',
      'moveSection',
      'setSection',
      'schedule',
      'openLink',
      'add',
      'create',
      'setKind',
      'assign',
      'setBody',
      'setText',
      'save',
      'setDue',
      'setHorizon',
      'place',
      'setTime',
      'setRecur',
      'toggle',
      'setStatus',
      'rename',
      'remove',
      'restore',
      'purge',
    ),
  },
  conflicts: { ...unawaited('list'), ...awaited('resolve', 'restoreItem') },
  workspaces: {
    ...unawaited('list'),
    ...awaited(
      'create',
      'rename',
      'delete',
      'addResource',
      'removeResource',
      'setResourceArgs',
      'bindResource',
      'setResourceOpenOnStart',
      'openResource',
      'openAll',
      'pickApp',
      'pickFile',
    ),
  },
  groups: { ...unawaited('list'), ...awaited('create', 'rename', 'assign', 'delete') },
  veskCards: { ...unawaited('list'), ...awaited('move', 'attachView', 'detach', 'createNote') },
  board: { ...unawaited('appearance', 'load', 'preview'), ...awaited('saveAppearance', 'pickBackground') },
  backgroundAi: { ...unawaited('usage', 'context', 'current'), ...awaited('generate', 'apply') },
  images: {
    ...unawaited('list', 'cancelUploads', 'read', 'trashed', 'usage'),
    ...awaited('setTags', 'add', 'retry', 'discard', 'saveOriginal', 'bin', 'restore', 'purge'),
  },
  sessions: {
    ...unawaited('average', 'active', 'elsewhere', 'taskWork', 'get', 'trashed'),
    ...awaited(
      'start',
      'startGroup',
      'allocate',
      'recordTask',
      'stop',
      'discard',
      'trash',
      'restore',
      'purge',
      'editLog',
    ),
  },
  rhythm: { ...unawaited('list', 'current'), ...awaited('start', 'next', 'stop', 'save', 'remove') },
  activity: {
    ...unawaited('state', 'list', 'content', 'isRecovering'),
    ...awaited(
      'configure',
      'remove',
      'resumeSession',
      'openSource',
      'permission',
      'pairCode',
      'revokeBrowsers',
    ),
  },
  resume: { ...unawaited('context', 'prepare'), ...awaited('generate') },
  calendar: {
    ...unawaited('status'),
    ...awaited('connectEvents', 'connect', 'cancelConnect', 'probe', 'dedupe'),
  },
  schedule: {
    ...unawaited(
      'accounts',
      'calendars',
      'events',
      'search',
      'searchBatch',
      'cancelSearch',
      'openLink',
      'series',
    ),
    ...awaited(
      'connectAccount',
      'removeAccount',
      'respond',
      'changeSeries',
      'finishSeries',
      'create',
      'update',
      'remove',
    ),
  },
  plan: { ...unawaited('rules', 'today'), ...awaited('create', 'update', 'delete') },
  sync: unawaited('unsyncedCount', 'retryAll', 'status', 'kick'),
  browser: unawaited('status', 'profiles'),
  drafts: { ...unawaited('list', 'countLeft'), ...awaited('save', 'acknowledge') },
  taskViews: { ...unawaited('list'), ...awaited('save', 'remove') },
  noteViews: { ...unawaited('list'), ...awaited('save', 'remove') },
  tags: { ...unawaited('list', 'usage'), ...awaited('rename', 'remove') },
  taskStates: {
    ...unawaited('list'),
    ...awaited('create', 'rename', 'move', 'remove', 'setLabels', 'setHiddenFields'),
  },
  capture: awaited('close', 'expand'),
  floating: { ...unawaited('context'), ...awaited('open', 'collapse', 'close', 'reveal') },
  captureClassification: { ...unawaited('prepare', 'release'), ...awaited('suggest') },
  noteTasks: { ...unawaited('prepare', 'quote', 'release'), ...awaited('apply', 'suggest') },
}
