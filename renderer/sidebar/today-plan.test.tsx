import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { CalendarStatus, PlanBlock } from '#shared/records/calendar.ts'
import { vesk } from '#tests/support/records.ts'
import { TodayPlan } from './TodayPlan.tsx'

const at = (time: string) => new Date(`2026-03-12T${time}:00`)
const block = (title: string, from: string, to: string, fields: Partial<PlanBlock> = {}): PlanBlock => ({
  eventId: title + from,
  workspaceId: title,
  itemId: null,
  title,
  start: at(from).toISOString(),
  end: at(to).toISOString(),
  ...fields,
})

/** The rows of the plan at ten o'clock. Those that aren't links are in parentheses. */
function lines(planBlocks: PlanBlock[], planKnown = true, state: CalendarStatus['state'] = 'connected') {
  const html = renderToStaticMarkup(
    <TodayPlan
      workspaces={[vesk('desk'), vesk('home')].map(workspace => ({ ...workspace, resources: [] }))}
      groups={[]}
      selectedId="desk"
      planBlocks={planBlocks}
      planKnown={planKnown}
      now={at('10:00').getTime()}
      calendar={{ status: { state }, connecting: false, cancelling: false, error: null }}
      onSelect={() => {}}
      onOpenItems={() => {}}
    />,
  )
  return [...html.matchAll(/<(button|p|hr)[^>]*?(?:\/>|>(.*?)<\/\1>)/g)].map(([, tag, inner = '']) => {
    const text = inner
      .replaceAll(/<[^>]+>/g, ' ')
      .replaceAll(/\s+/g, ' ')
      .trim()
    return tag === 'hr' ? '---' : tag === 'p' ? `(${text})` : text
  })
}

test('the plan is sorted by time, with the current entry marked, the lengths, and the unplanned vesks at the end', () => {
  const blocks = [
    block('desk', '10:00', '11:00'),
    block('desk', '11:00', '11:30'),
    block('home', '08:00', '08:30', { itemId: 'letter', title: '편지' }),
    block('옛 방', '09:00', '10:00', { workspaceId: 'gone' }),
  ]
  expect(lines(blocks)).toEqual([
    '08:00–08:30 편지',
    '(09:00–10:00 옛 방)',
    '10:00–11:30 desk 지금',
    '(오늘 2시간 30분)',
    '---',
    'home',
  ])
})

test('a day is called empty only if its plan was read today from a connected calendar', () => {
  expect(lines([])).toEqual(['(오늘 계획 없음)', 'desk', 'home'])
  expect(lines([], false)).toEqual(['desk', 'home'])
  expect(lines([], true, 'not-connected')).toEqual(['desk', 'home'])
})
