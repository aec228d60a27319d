import { expect, test, vi } from 'vitest'
import { calendarWorld, settle, TODAY } from '#tests/support/calendar-page.ts'
import { dice } from '#tests/support/dice.ts'
import { moveEntry } from '../entries/entry.ts'
import { canMove } from './move-queue.ts'
import { shownEditor } from './state.ts'

const FIRST = Number(process.env.SEED ?? 1)
const RUNS = Number(process.env.RUNS ?? 100)

/** An event as the user last left it. Its name is the first word of its title and its notes. */
interface Known {
  title: string
  description: string
  hour: number
}

test('however the user hurries, and whatever fails, each event is written once and with its own words', async () => {
  for (let seed = FIRST; seed < FIRST + RUNS; seed++) await hurry(seed)
}, 60_000)

async function hurry(seed: number) {
  const roll = dice(seed * 7919)
  const { world, open, hold, holdToRefuse } = calendarWorld()
  let { model, stop } = await open()
  const known = new Map<string, Known>()
  /** The places that another device has given to events. */
  const rooms = new Map<string, string>()
  const steps: string[] = []
  const summary = ({ title, description, hour }: Known) => `${title}, ${description}, ${hour}:00`
  const nameOf = (title: string) => title.split(' ')[0]!
  const hourOf = (start: string) => Number(start.slice(11, 13))

  const operations = ['create', 'update'] as const
  const answers = new Map<string, () => Promise<void>>()
  async function answer(operation: string) {
    await answers.get(operation)?.()
    answers.delete(operation)
  }
  function delayNext(operation: (typeof operations)[number]) {
    if (answers.has(operation)) return
    const refuse = roll(4) === 0 && holdToRefuse(operation)
    answers.set(operation, refuse ? () => refuse('no answer') : hold(operation))
  }

  function type() {
    const { form } = shownEditor(model.state)!
    const name = form.title ? nameOf(form.title) : `event${known.size}`
    const text = `${name} ${steps.length}`
    const changes = form.title && roll(2) ? { description: text } : { title: text }
    known.set(name, { ...form, hour: hourOf(form.start), ...changes })
    model.editor.edit(changes)
  }

  /** Opens another page, and then this one again. */
  async function leave(): Promise<string> {
    const left = model.canLeave(1500)
    vi.advanceTimersByTime(2000)
    if (!(await left)) return 'stay'
    stop()
    if (roll(2)) await answer(operations[roll(2)]!)
    ;({ model, stop } = await open('UTC', model.host.memory))
    return 'leave and return'
  }

  /** Another device changes a field that the user doesn't. */
  function changeElsewhere(): string {
    const entry = world.events[roll(world.events.length)]
    if (!entry) return 'nothing'
    const location = `room ${steps.length}`
    Object.assign(entry, { location, etag: String(Number(entry.etag) + 1) })
    rooms.set(nameOf(entry.title), location)
    return `${entry.title} is in ${location}`
  }

  async function step(): Promise<string> {
    if (roll(10) === 0) return leave()
    if (roll(10) === 0) return changeElsewhere()
    const editor = shownEditor(model.state)
    if (roll(4) === 0) {
      const operation = operations[roll(2)]!
      await answer(operation)
      return `answer to ${operation}`
    }
    if (editor?.dirty) {
      if (roll(3) > 0) model.writer.save()
      else type()
      return `change or save ${editor.form.title}`
    }
    const entry = model.entries[roll(model.entries.length + 2)]
    if (entry && roll(3) === 0 && canMove(model.state, entry)) {
      const hour = roll(20)
      model.moves.gesture(entry, null, moveEntry(entry, TODAY, hour * 60, 'UTC'))
      known.get(nameOf(entry.title))!.hour = hour
      return `drag ${entry.title} to ${hour}`
    }
    if (entry) model.editor.selectEntry(entry)
    else model.editor.openNew(TODAY, roll(20) * 60)
    await settle()
    if (shownEditor(model.state)) type()
    return `open ${entry?.title}`
  }

  const check = () => {
    const form = shownEditor(model.state)?.form
    if (!form?.title) return
    const shown = { ...form, hour: hourOf(form.start) }
    expect(summary(shown), `seed ${seed}\n${steps.join('\n')}`).toBe(summary(known.get(nameOf(form.title))!))
  }
  while (steps.length < 40) {
    for (const operation of operations) delayNext(operation)
    steps.push(await step())
    check()
  }
  for (const operation of operations) await answer(operation)
  while (shownEditor(model.state) || model.state.busy) {
    check()
    // Saving what is only open closes it, and then the next draft that couldn't be saved opens.
    await model.writer.save()
    await settle()
  }
  const saved = world.events.map(
    entry => `${summary({ ...entry, hour: hourOf(entry.start) })}, ${entry.location ?? ''}`,
  )
  const wanted = [...known].map(([name, event]) => `${summary(event)}, ${rooms.get(name) ?? ''}`)
  expect(saved.sort(), `seed ${seed}\n${steps.join('\n')}`).toEqual(wanted.sort())
}
