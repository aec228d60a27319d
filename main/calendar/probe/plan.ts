import { randomUUID } from 'node:crypto'
import { addDays, toDate, weekdayOf } from '#shared/dates/date-key.ts'
import type { GooglePlanClient } from '../plan/google-plan-client.ts'
import { type ItemProjectionSpec, timeboxKey } from '../plan/projection-spec.ts'
import { check, checkEqual, type RunStep, recorded, secondsAfter } from './steps.ts'

const NOT_FOUND = '수정 대상 이벤트를 찾지 못했습니다'

export async function probeRules(client: GooglePlanClient, today: string, run: RunStep): Promise<void> {
  const spec = {
    title: '오르바넬 계획 시험',
    workspaceId: 'probe',
    weekdays: [weekdayOf(today)],
    startTime: '00:00',
    endTime: '00:01',
  }
  await run('계획 캘린더 확보', () => client.ensureCalendar())
  const ruleId = await run('계획 규칙 생성', () => client.createRule(spec))
  const listed = async () => (await client.listRules()).find(({ id }) => id === ruleId)

  await run('계획 규칙 조회', async () => check(await listed(), '생성한 규칙이 목록에 없습니다'))
  await run('계획 규칙 수정', async () => {
    await client.updateRule(ruleId, { ...spec, startTime: '00:02', endTime: '00:03' })
    const start = (await listed())?.startTime
    check(start === '00:02', `수정이 반영되지 않았습니다 (${start ?? '없음'})`)
  })
  await run('오늘 블록 전개', async () => {
    const block = (await blocksOf(client, today)).find(({ eventId }) => eventId.startsWith(ruleId))
    check(block, '오늘 자리에 블록이 전개되지 않았습니다')
  })
  await run('계획 규칙 삭제', () => client.deleteRule(ruleId))
}

export async function probeTask(client: GooglePlanClient, today: string, run: RunStep): Promise<void> {
  const spec = { ...allDayTask(today), startTime: '00:04', endTime: '00:05' }
  const eventId = await run('항목 투영 생성', () => client.createItemEvent(spec))

  await run('itemId로 조회', async () => checkEqual(await client.findItemEvent(spec.itemId), eventId))
  await run('투영 블록 확인', async () => {
    const block = await blockOf(client, today, eventId)
    check(block?.itemId === spec.itemId, '블록이 itemId를 달고 오지 않았습니다')
    check(block.workspaceId === 'probe', '블록에 베스크 id가 없습니다')
  })
  await run('투영 수정과 베스크 해제', async () => {
    check(await client.updateItemEvent(eventId, { ...spec, workspaceId: null }), NOT_FOUND)
    const block = await blockOf(client, today, eventId)
    check(block, '수정 후 같은 이벤트가 아닙니다')
    check(block.workspaceId === null, 'null로 지운 베스크 id가 남아 있습니다')
  })
  await run('투영 삭제', () => client.deleteItemEvent(eventId))
}

export async function probeTimeboxes(client: GooglePlanClient, now: Date, run: RunStep): Promise<void> {
  const itemId = randomUUID()
  const created: string[] = []
  try {
    for (const [index, offset] of [0, 120].entries()) {
      const spec = {
        itemId,
        timeboxId: randomUUID(),
        title: '오르바넬 다회 계획 시험',
        workspaceId: null,
        start: secondsAfter(now, offset),
        end: secondsAfter(now, offset + 60),
      }
      const eventId = await run(`계획 블록 ${index + 1} 생성`, () => client.createItemEvent(spec))
      created.push(eventId)
      await run(`계획 블록 ${index + 1} 조회·수정`, async () => {
        const found = await client.findItemEvent(timeboxKey(spec.timeboxId))
        check(found === eventId, '계획 블록 식별자가 다릅니다')
        const longer = { ...spec, end: secondsAfter(now, offset + 90) }
        check(await client.updateItemEvent(eventId, longer), '계획 블록을 찾지 못했습니다')
      })
    }
    await run('기존 작업 투영과 블록 구분', async () => {
      check(!(await client.findItemEvent(itemId)), '기존 작업 이벤트로 잘못 조회됩니다')
      const blocks = await client.listBlocks(secondsAfter(now, -60), secondsAfter(now, 300))
      const ours = blocks.filter(block => created.includes(block.eventId) && block.itemId === itemId)
      check(ours.length === 2, '계획 블록이 같은 작업으로 연결되지 않았습니다')
    })
  } finally {
    for (const id of created)
      await run('계획 블록 시험 삭제', () => client.deleteItemEvent(id)).catch(recorded)
  }
}

export async function probeAllDayTask(client: GooglePlanClient, today: string, run: RunStep): Promise<void> {
  const spec = allDayTask(today)
  const eventId = await run('종일 투영 생성', () => client.createItemEvent(spec))
  const block = () => blockOf(client, today, eventId)

  await run('종일은 레일에 안 뜸', async () =>
    check(!(await block()), '종일 이벤트가 오늘 블록으로 전개됐습니다'),
  )
  await run('종일 → 시각 전환', async () => {
    check(await client.updateItemEvent(eventId, { ...spec, startTime: '00:06', endTime: '00:07' }), NOT_FOUND)
    check(await block(), '시각이 붙었는데 블록으로 전개되지 않았습니다')
  })
  await run('시각 → 종일 전환', async () => {
    check(await client.updateItemEvent(eventId, spec), NOT_FOUND)
    check(!(await block()), '종일로 되돌렸는데 블록이 남아 있습니다')
  })
  await run('종일 투영 삭제', () => client.deleteItemEvent(eventId))
}

const allDayTask = (date: string): ItemProjectionSpec => ({
  itemId: `probe-${randomUUID()}`,
  workspaceId: 'probe',
  title: '오르바넬 투영 시험',
  date,
  startTime: null,
  endTime: null,
})

const blocksOf = (client: GooglePlanClient, day: string) =>
  client.listBlocks(toDate(day).toISOString(), toDate(addDays(day, 1)).toISOString())

const blockOf = async (client: GooglePlanClient, day: string, eventId: string) =>
  (await blocksOf(client, day)).find(block => block.eventId === eventId)
