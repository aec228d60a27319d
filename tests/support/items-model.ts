import type { Catalog } from '#renderer/catalog/catalog.ts'
import { type ItemsDeps, type ItemsHost, ItemsModel } from '#renderer/items/items-model.ts'
import { DEFAULT_NOTE_VIEW } from '#renderer/view/note-view.ts'
import { DEFAULT_TASK_VIEW } from '#renderer/view/task-view.ts'
import type { ItemInput } from '#shared/records/item.ts'
import type { ItemSummary } from '#shared/records/item-list.ts'
import { task } from './records.ts'

/** The tasks page's model over a fake main process, whose data, errors and delays the test controls. */
export function openPage(host: Partial<ItemsHost> = {}) {
  const stored: ItemSummary[] = [task({ id: 'old', title: '우산 챙기기' })]
  const created: ItemInput[] = []
  const calls: string[] = []
  const focused: string[] = []
  /** Replace a method to make it fail or wait. */
  const server = {
    create: async () => {},
    list: async () => {},
    write: async () => {},
  }
  const write =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push(`${name} ${JSON.stringify(args)}`)
      await server.write()
    }
  const items = {
    listSections: async () => [],
    create: async (input: ItemInput) => {
      created.push(input)
      await server.create()
      stored.push(task({ id: `new ${created.length}`, title: input.title }))
    },
    toggle: write('toggle'),
    remove: write('remove'),
    place: write('place'),
    setStatus: write('setStatus'),
    setSection: write('setSection'),
  }
  const page = new ItemsModel({
    api: { items } as unknown as ItemsDeps['api'],
    readItems: async () => {
      await server.list()
      return [...stored]
    },
    focus: field => focused.push(field),
    hasFocus: () => false,
    reveal: () => {},
    released: async () => {},
    rowsMayMove: async () => {},
    entryPause: async () => {},
  })
  const catalog = { states: [], tags: [], error: null, ready: true, settled: async () => true }
  page.host = {
    kind: 'task',
    workspaces: [],
    where: 'all',
    view: DEFAULT_TASK_VIEW,
    noteView: DEFAULT_NOTE_VIEW,
    itemRev: 1,
    onOpenItem: () => {},
    catalog: catalog as unknown as Catalog,
    navigation: null,
    ...host,
  }
  return {
    page,
    server,
    stored,
    created,
    calls,
    focused,
    titles: () => created.map(({ title }) => title),
    /** Opens a line and types into it. */
    async type(text: string, slot = 'head') {
      if (!page.state.adding) await page.add.open({ slot })
      page.add.type(text)
    },
  }
}

/** Lets all pending promise callbacks run. */
export const settle = () => new Promise(done => setTimeout(done))
