import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { docKey, parseDocKey } from '#shared/body/document.ts'
import { markdownToDoc } from '#shared/body/markdown-reader.ts'
import { docToMarkdown } from '#shared/body/markdown-writer.ts'
import { BodySamples } from '#shared/body/samples.ts'
import { duringLeave, REFUSED } from '#tests/support/leave.ts'
import { SLOW_SAVE_MS } from '../ui/say-if-slow.ts'
import { FIELDS, type Field, type ItemText, itemText, sameText } from './item-text.ts'
import { DEBOUNCE_MS, LONGEST_WAIT_MS, OpenItem, type OpenItemHost, unsavedInput } from './open-item.ts'

let app: TestItems
beforeEach(async () => {
  app = await openTestItems()
})

/** Opens an item in a new window. `calls` replaces some of the service's methods. */
async function show(id: string, host: Partial<OpenItemHost> = {}, calls: Partial<TestItems['items']> = {}) {
  const heard: string[] = []
  const hears = (name: string) => () => void heard.push(name)
  const service = {
    get: (id: string) => app.items.get(id),
    save: (...input: Parameters<TestItems['items']['save']>) => app.items.save(...input),
    remove: (id: string) => app.items.remove(id),
    listSections: () => app.items.listSections(),
    listTimeboxes: (id?: string) => app.items.listTimeboxes(id),
    ...calls,
  }
  const detail = new OpenItem(id, service, {
    onChanged: hears('changed'),
    onUnavailable: hears('unavailable'),
    onClose: hears('closed'),
    ...host,
  })
  const leave = detail.mount()
  await detail.reload()
  const { get } = detail.state
  return {
    detail,
    heard,
    leave,
    get state() {
      return get()
    },
    get title() {
      return get().draft?.title
    },
    get body() {
      return docToMarkdown(parseDocKey(get().draft!.body))
    },
    write: (markdown: string) => detail.edit('body', key(markdown)),
  }
}

const key = (markdown: string) => docKey(markdownToDoc(markdown))
const task = (title = '초고', body = 'one\ntwo') => app.items.create({ title, body })
const stored = async (id: string) => {
  const { title, body } = await app.stored(id)
  return { title, body }
}

describe('typed text', () => {
  it('is saved once after a pause, followed by edits made during that save', async () => {
    const { id } = await task()
    const saves: string[] = []
    let answer = () => {}
    const window = await show(
      id,
      {},
      {
        async save(id, input) {
          saves.push(input.title)
          if (saves.length === 1) await new Promise<void>(done => (answer = done))
          return app.items.save(id, input)
        },
      },
    )
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    for (const title of ['초고 쓰', '초고 쓰기']) {
      window.detail.edit('title', title)
      vi.advanceTimersByTime(DEBOUNCE_MS - 1)
    }
    expect(saves).toEqual([])
    vi.advanceTimersByTime(1)
    vi.useRealTimers()
    await vi.waitFor(() => expect(saves).toEqual(['초고 쓰기']), 60_000)
    window.detail.edit('title', '초고 쓰기 ')
    window.write('three')
    answer()
    expect(await window.detail.flush()).toBe('saved')
    expect(saves).toHaveLength(2)
    expect(await stored(id)).toEqual({ title: '초고 쓰기', body: 'three' })
    expect(window.title).toBe('초고 쓰기 ')
    expect(
      unsavedInput({ ...window.state, draft: { ...window.state.draft!, title: '초고 쓰기' } }),
    ).toBeNull()
  })

  it('is saved during steady typing, too, but deletes an emptied note only once it is left', async () => {
    const { id } = await app.items.create({ title: '', body: 'one', kind: 'note' })
    const saved: string[] = []
    const duringSaves = [() => window.write('three'), () => window.write('')]
    const save: TestItems['items']['save'] = async (id, input) => {
      const result = await app.items.save(id, input)
      saved.push((await stored(id)).body ?? 'deleted')
      duringSaves.shift()?.()
      return result
    }
    const window = await show(id, {}, { save })
    const type = (text: string, ms: number) => {
      for (let at = 0; at < ms; at += 100) {
        window.write(`${text} ${at}`)
        vi.advanceTimersByTime(100)
      }
    }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
    type('one', LONGEST_WAIT_MS - 100)
    window.write('')
    vi.advanceTimersByTime(DEBOUNCE_MS)
    await window.detail.reload()
    type('two', LONGEST_WAIT_MS)
    await window.detail.reload()
    expect(saved).toEqual(['two 4900'])
    for (let pause = 0; pause < 2; pause++) {
      vi.advanceTimersByTime(DEBOUNCE_MS)
      await window.detail.reload()
    }
    await app.items.setBody(id, 'theirs')
    await window.detail.reload()
    const work = vi.fn()
    expect(await window.detail.write(work)).toBe(false)
    window.detail.resolveHeld('body', true)
    expect(await window.detail.write(work)).toBe(true)
    expect(work).toHaveBeenCalledOnce()
    expect(saved).toEqual(['two 4900', 'three'])
    await window.detail.flush()
    expect(saved).toEqual(['two 4900', 'three', 'deleted'])
    vi.useRealTimers()
  })

  it('is saved only once if the service stores it in another form', async () => {
    const { id } = await task()
    const save = vi.fn<TestItems['items']['save']>(async (id, input) => {
      if (save.mock.calls.length > 3) throw new Error('Saving never ends.')
      return app.items.save(id, { ...input, title: input.title.toUpperCase() })
    })
    const window = await show(id, {}, { save })
    window.detail.edit('title', 'draft')
    expect([await window.detail.flush(), save.mock.calls.length]).toEqual(['saved', 1])
  })

  it('stays when the service refuses it, and can be saved later', async () => {
    const { id } = await task()
    const save: TestItems['items']['save'] = async (id, input) => {
      if (input.title === '?') throw new Error('본문이 너무 깁니다')
      return app.items.save(id, input)
    }
    const window = await show(id, {}, { save })
    window.detail.edit('title', '?')
    await window.detail.close()
    expect(window.state.error).toBe('본문이 너무 깁니다')
    expect(window.heard).toEqual([])
    expect(unsavedInput(window.state)).toMatchObject({
      draft: { title: '?', body: 'one\ntwo' },
      theirs: null,
    })
    window.detail.edit('title', '초고')
    expect([await window.detail.flush(), window.state.error]).toEqual(['saved', ''])
    window.detail.edit('title', '?')
    await window.detail.flush()
    window.detail.edit('title', '다시')
    await window.detail.close()
    expect(window.state.error).toBe('')
    expect(window.heard).toEqual(['changed', 'closed'])
  })

  it('is saved without the title of a task that was emptied, which has to be put right before the task is left', async () => {
    const { id } = await task()
    const onRefused = vi.fn()
    const window = await show(id, { onRefused })
    window.detail.edit('title', ' ')
    window.write('three')
    await window.detail.close()
    expect([window.title, window.state.error, window.heard]).toEqual([' ', '내용을 입력하세요', ['changed']])
    expect(onRefused).toHaveBeenCalled()
    expect(await stored(id)).toEqual({ title: '초고', body: 'three' })
    onRefused.mockClear()
    // Its date can still be set, and the focus stays where the next one is typed.
    expect(await window.detail.write(() => app.items.setDue(id, '2026-03-12'))).toBe(true)
    expect([window.state.item?.dueDate, window.title, window.state.error]).toEqual([
      '2026-03-12',
      ' ',
      '내용을 입력하세요',
    ])
    expect(onRefused).not.toHaveBeenCalled()
    window.detail.edit('title', '교정')
    await window.detail.close()
    expect([window.state.error, window.heard.at(-1)]).toEqual(['', 'closed'])
    expect(await stored(id)).toEqual({ title: '교정', body: 'three' })
  })

  it('of a task that never had a title is saved, and holds nobody', async () => {
    const { id } = await task()
    await app.db.execute("UPDATE items SET title = '' WHERE id = ?", [id])
    const window = await show(id)
    window.write('three')
    await window.detail.close()
    expect([window.heard.at(-1), await stored(id)]).toEqual(['closed', { title: '', body: 'three' }])
  })

  it('is saved when the detail unmounts, even after a change from elsewhere', async () => {
    const { id } = await task()
    const window = await show(id)
    await app.items.rename(id, '다른 제목')
    window.write('last words')
    window.leave()
    await window.detail.flush()
    expect(await stored(id)).toEqual({ title: '다른 제목', body: 'last words' })
  })
})

describe('a change from elsewhere', () => {
  it.each(['a notice', 'a refused save'])(
    'is shown in a field that the user has not edited, after %s',
    async way => {
      const { id } = await task()
      const window = await show(id)
      await app.items.rename(id, '다른 제목')
      window.write('mine')
      if (way === 'a notice') await window.detail.reload()
      expect(await window.detail.flush()).toBe('saved')
      expect(window.title).toBe('다른 제목')
      expect(await stored(id)).toEqual({ title: '다른 제목', body: 'mine' })
    },
  )

  it.each([
    [true, 'mine', ['changed', 'closed']],
    [false, 'theirs', ['closed']],
  ])(
    'of a text that was edited here too waits for the user’s choice (own text: %s)',
    async (mine, body, heard) => {
      const { id } = await task()
      const window = await show(id)
      window.write('mine')
      await app.items.setBody(id, 'theirs')
      await window.detail.reload()
      await window.detail.close()
      expect(window.state.error).toBe('다른 창·기기의 편집을 먼저 정리하세요')
      expect(window.state.held).toEqual({ body: itemText((await app.items.get(id))!).body })
      expect(await stored(id)).toMatchObject({ body: 'theirs' })

      window.detail.resolveHeld('body', mine)
      await window.detail.close()
      expect(window.body).toBe(body)
      expect(await stored(id)).toMatchObject({ body })
      expect(window.heard).toEqual(heard)
    },
  )

  it('is not assumed when the window reads its own save, even if the user has typed on', async () => {
    const { id } = await task()
    let first = true
    const window = await show(
      id,
      {},
      {
        async save(id, input) {
          if (first) await app.items.rename(id, input.title)
          if (first) window.detail.edit('title', `${input.title} 쓰기`)
          first = false
          return app.items.save(id, input)
        },
      },
    )
    window.detail.edit('title', '여는 글')
    expect(await window.detail.flush()).toBe('saved')
    expect(await stored(id)).toMatchObject({ title: '여는 글 쓰기' })
  })

  it('is not assumed when a read that began before the last save returns the old text', async () => {
    const { id } = await task()
    let answer = () => {}
    let late = false
    const window = await show(
      id,
      {},
      {
        async get(id) {
          const item = await app.items.get(id)
          if (late) await new Promise<void>(done => (answer = done))
          return item
        },
      },
    )
    late = true
    const read = window.detail.reload()
    window.detail.edit('title', '새 제목')
    const saved = window.detail.flush()
    await new Promise(setImmediate)
    answer()
    expect([await read, await saved]).toEqual([true, 'saved'])
    expect([window.title, window.state.held]).toEqual(['새 제목', {}])
  })

  it('of the same text to the same value needs no choice', async () => {
    const { id } = await task()
    const window = await show(id)
    window.detail.edit('title', '같은 제목')
    await app.items.rename(id, '같은 제목')
    await window.detail.reload()
    expect(window.state.held).toEqual({})
    expect(await window.detail.flush()).toBe('saved')
    expect(window.heard).toEqual([])
  })
})

describe('a deleted item', () => {
  it('closes the detail, at the next read or save', async () => {
    const [first, second] = [await task(), await task()]
    const [noticed, saving] = [await show(first.id), await show(second.id)]
    for (const { id } of [first, second]) await app.items.remove(id)
    expect(await noticed.detail.reload()).toBe(false)
    saving.write('too late')
    expect(await saving.detail.leave()).toBe(true)
    expect([noticed.heard, saving.heard]).toEqual([['unavailable'], ['unavailable']])
  })

  it('is also a note whose text was all removed', async () => {
    const { id } = await app.items.create({ title: '메모', kind: 'note' })
    const window = await show(id)
    window.detail.edit('title', '')
    expect(await window.detail.flush()).toBe('closed')
    expect(window.heard).toEqual(['changed', 'unavailable'])
  })

  it('stays open while the detail has an open panel or form', async () => {
    const { id } = await task()
    const [panel, form] = [
      await show(id, { extraction: () => null }),
      await show(id, { canLeaveTimeboxes: () => false }),
    ]
    await app.items.remove(id)
    await panel.detail.reload()
    await form.detail.reload()
    expect([panel.state.sourceMissing, form.state.sourceMissing]).toEqual([true, false])
    expect([panel.heard, form.heard]).toEqual([[], []])
  })
})

describe('a change of a property', () => {
  it('waits for the text to be saved, and for the previous change', async () => {
    const { id } = await task()
    const window = await show(id)
    window.write('typed')
    const bodies: (string | null)[] = []
    const write = (priority: 'high' | 'low') =>
      window.detail.write(async () => {
        bodies.push((await app.stored(id)).body)
        await app.items.setPriority(id, priority, window.state.item!.priority)
      })
    const writes = [write('high'), write('low')]
    // Leaving waits for them, too.
    expect([await window.detail.leaveReason(), window.state.item!.priority]).toEqual([null, 'low'])
    expect(await Promise.all(writes)).toEqual([true, true])
    expect(bodies).toEqual(['typed', 'typed'])
    expect(window.state).toMatchObject({ item: { priority: 'low' }, error: '', pendingWrites: 0 })
  })

  it('that is refused keeps the item open, with its error', async () => {
    const { id } = await task()
    const window = await show(id)
    const refused = window.detail.write(() => app.items.setPriority(id, 'high', 'low'))
    await window.detail.close()
    expect([window.heard, await refused]).toEqual([[], false])
    expect(window.state.error).toMatch('다시 확인하세요')
  })

  it.each(['property', 'timebox'])(
    'of a %s that takes long is announced while the item closes',
    async slow => {
      const saved = Promise.withResolvers<boolean>()
      const window = await show(
        (await task()).id,
        slow === 'timebox' ? { canLeaveTimeboxes: () => saved.promise } : {},
      )
      if (slow === 'property') void window.detail.write(() => saved.promise)
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
      const closing = window.detail.close()
      vi.advanceTimersByTime(SLOW_SAVE_MS - 1)
      expect(window.state.awaitingSave).toBe(false)
      vi.advanceTimersByTime(1)
      vi.useRealTimers()
      expect(window.state).toMatchObject({ awaitingSave: true, error: '' })
      saved.resolve(true)
      await closing
      expect(window.state).toMatchObject({ awaitingSave: false, error: '' })
      expect(window.heard).toContain('closed')
    },
  )

  it('is not made while a text waits for a choice, and reads the item again after a failure', async () => {
    const { id } = await task()
    const window = await show(id)
    expect(
      await window.detail.write(() =>
        Promise.reject(new Error('우선순위가 변경되었습니다. 다시 확인하세요')),
      ),
    ).toBe(false)
    expect(window.state.error).toBe('우선순위가 변경되었습니다. 다시 확인하세요')
    window.write('mine')
    await app.items.setBody(id, 'theirs')
    const work = vi.fn()
    expect(await window.detail.write(work)).toBe(false)
    expect(work).not.toHaveBeenCalled()
    expect(window.state.held).toHaveProperty('body')
  })

  it('blocks leaving while its typed text is not applied', async () => {
    const { id } = await task()
    const window = await show(id)
    window.detail.editSchedule('days', '3')
    expect(await window.detail.leaveReason()).toBe('날짜 입력을 적용하거나 되돌리세요')
    await app.items.setRecur(id, '매일')
    await window.detail.reload()
    expect(window.state.inputs).toEqual({ days: '3', recur: '매일' })
    window.detail.editSchedule('days', window.state.derived.days)
    expect(await window.detail.leaveReason()).toBeNull()
  })
})

/**
 * Two windows and another device write at random, with calls that are delayed, refused and answered late. Each word
 * must be stored or still be in its window. Once the user has merged the held texts, all words must be stored.
 */
it.each([1, 2, 3, 4, 5, 6])('no word gets lost between two windows and a device (seed %i)', async seed => {
  const random = new BodySamples(seed)
  const { id } = await task()
  const waiting: (() => void)[] = []
  const gate = () => new Promise<void>(open => waiting.push(open))
  let calm = false

  const calls: Partial<TestItems['items']> = {
    async get(id) {
      if (!calm) await gate()
      const item = await app.items.get(id)
      if (!calm) await gate()
      return item
    },
    async save(id, input) {
      if (!calm) await gate()
      if (!calm && random.below(5) === 0) throw new Error('저장하지 못했습니다')
      const result = await app.items.save(id, input)
      if (!calm) await gate()
      if (!calm && random.below(8) === 0) throw new Error('답을 받지 못했습니다')
      return result
    },
  }
  const opening = [show(id, {}, calls), show(id, {}, calls)]
  const release = async () => {
    waiting.splice(random.below(waiting.length || 1), 1)[0]?.()
    for (let turn = 0; turn < 3; turn++) await new Promise(setImmediate)
  }
  const opened = Promise.all(opening)
  let ready = false
  void opened.then(() => {
    ready = true
  })
  while (!ready) await release()
  const windows = await opened

  type Window = (typeof windows)[number]
  /** The user copies the new words of the held text into their own text, and keeps that. */
  function join({ state: { draft, held }, detail, write }: Window) {
    const both = (field: Field) => [...new Set(wordsIn(`${draft![field]} ${held[field]}`))]
    if (held.title !== undefined) detail.edit('title', ['초고', ...both('title')].join(' '))
    if (held.body !== undefined) write(both('body').join('\n'))
    for (const field of FIELDS) detail.resolveHeld(field, true)
  }

  const typed: { window?: Window; word: string }[] = []
  for (let step = 0; step < 400; step++) {
    const window = random.pick(windows)
    const { draft } = window.state
    const word = `말${step}`
    switch (random.below(14)) {
      case 0:
        window.detail.edit('title', `${draft!.title} ${word}`)
        typed.push({ window, word })
        break
      case 1:
      case 2:
        window.write(`${window.body}\n${word}`)
        typed.push({ window, word })
        break
      case 3:
        void window.detail.flush()
        break
      case 4:
        void window.detail.reload()
        break
      case 5:
        if (random.below(4) === 0) {
          const item = await app.items.get(id)
          await app.items.setBody(id, `${item!.body}\n${word}`)
          typed.push({ word })
        }
        break
      case 6:
        join(window)
        break
      default:
        await release()
    }
  }

  calm = true
  for (const open of waiting.splice(0)) open()
  for (const { detail } of [...windows, ...windows]) {
    await detail.reload()
    await detail.flush()
  }
  const holds = ({ title, body }: ItemText, word: string) => wordsIn(`${title} ${body}`).includes(word)
  const now = itemText((await app.items.get(id))!)
  const lost = typed.filter(
    ({ window, word }) => !holds(now, word) && !(window && holds(window.state.draft!, word)),
  )
  expect(lost.map(({ word }) => word)).toEqual([])
  for (const { state } of windows) {
    if (!Object.keys(state.held).length) expect(sameText(state.draft!, now)).toBe(true)
    else expect(unsavedInput(state)).not.toBeNull()
  }

  for (const window of windows) {
    await window.detail.reload()
    join(window)
    expect(await window.detail.flush()).toBe('saved')
  }
  const joined = itemText((await app.items.get(id))!)
  expect(typed.map(({ word }) => word).filter(word => !holds(joined, word))).toEqual([])
})

const wordsIn = (text: string): string[] => text.match(/말\d+/g) ?? []

describe('an item that is moved to the trash while the user types in it', () => {
  it.each(['reload', 'leave'] as const)(
    'leaves the text as a draft when a %s finds it deleted',
    async step => {
      const { id } = await task()
      const notices: unknown[] = []
      const window = await show(id, { onUnavailable: notice => notices.push(notice) })
      window.write('unsaved')
      await app.items.remove(id)
      await window.detail[step]()
      expect(notices).toEqual([expect.stringContaining('이 기기의 초안')])
      expect(unsavedInput(window.state)).toMatchObject({ itemId: id, draft: { body: 'unsaved' } })
      expect(await window.detail.leaveReason()).toBeNull()
    },
  )

  it.each([
    ['takes the text with it', 'typed', 'typed', null],
    ['leaves the text as a draft if it can’t be saved', 'refused', 'one', { draft: { body: 'refused' } }],
    ['keeps its last text if all of it was removed', '', 'one', null],
  ])('%s when it is deleted in this detail', async (_, typed, restored, draft) => {
    const { id } = await app.items.create({ title: '', body: 'one', kind: 'note' })
    const save: TestItems['items']['save'] = async (...input) => {
      if (typed === 'refused') throw new Error('저장하지 못했습니다')
      return app.items.save(...input)
    }
    const notices: unknown[] = []
    const remove = async (id: string) => {
      const answer = await app.items.remove(id)
      await window.detail.reload()
      return answer
    }
    const window = await show(id, { onUnavailable: notice => notices.push(notice) }, { save, remove })
    window.write(typed)
    await window.detail.remove(() => notices.push('undo'))
    expect(notices).toEqual(['undo', null])
    expect(await app.items.restore(id, null)).toMatchObject({ body: restored })
    const left = unsavedInput(window.state)
    if (draft) expect(left).toMatchObject(draft)
    else expect(left).toBeNull()
  })
})

it('counts a title as saved if the service replaced a character in it', async () => {
  const window = await show((await task()).id)
  window.detail.edit('title', '초\0고')
  await window.detail.flush()
  expect(sameText(window.state.draft!, itemText(await app.stored(window.state.item!.id)))).toBe(true)
  expect(window.state.item!.title).toBe('초\ufffd고')
})

it('shows no error for a read that is refused during a leave, and reads again if the window stays', async () => {
  const stay = duringLeave()
  const { id } = await task()
  let leaving = false
  const get = async (id: string) => {
    if (leaving) throw REFUSED
    return app.items.get(id)
  }
  const window = await show(id, {}, { get })
  await app.items.rename(id, '새 제목')
  leaving = true
  expect([await window.detail.reload(), window.state.error]).toEqual([false, ''])
  leaving = false
  stay()
  await expect.poll(() => window.title).toBe('새 제목')
})
