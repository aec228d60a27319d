import { expect, test } from 'vitest'
import { resumeInput } from '#shared/ai/resume-input.ts'
import { ME, openTestAi } from '#tests/support/ai.ts'

const SELECT = '/ai/resume/select'
const CHANGED = '근거가 바뀌었습니다. 전송할 자료를 다시 확인하세요'

async function withTask() {
  const ai = await openTestAi()
  const task = await ai.items.create({ title: '표지 시안', workspaceId: ai.vesk })
  const offer = await ai.resume.prepare(ai.vesk, 'select')
  return { ...ai, task, offer, agree: () => ai.resume.generate(ai.vesk, offer.id) }
}

test('nothing is sent before consent, and then exactly what was offered', async () => {
  const { resume, vesk, task, offer, agree, sent, charged } = await withTask()
  expect(offer.input).toEqual(resumeInput(await resume.context(vesk)))
  await expect(resume.generate(vesk, 'another')).rejects.toThrow('전송할 자료와 사용량을 다시 확인하세요')
  expect(sent()).toEqual([])

  const taskId = `i:${task.id}`
  expect(await agree()).toEqual({ action: 'select', taskId })
  expect(sent()).toEqual([{ id: offer.id, quote: offer.usage.quote, input: offer.input, taskId: null }])

  const explain = await resume.prepare(vesk, 'explain')
  expect(await resume.generate(vesk, explain.id)).toMatchObject({ notes: [{ evidenceIds: [taskId] }] })
  expect([explain.taskId, sent()[1].taskId, charged()]).toEqual([taskId, taskId, [1, 2]])
})

test('after a refusal or a lost answer the same request is repeated and charged once', async () => {
  const { cloud, agree, charged } = await withTask()
  cloud.setFeature(SELECT, { enabled: false, reason: '점검 중입니다' })
  await expect(agree()).rejects.toThrow('점검 중입니다')
  cloud.setFeature(SELECT, {})
  void cloud.faults.dropAnswer(SELECT)
  await expect(agree()).rejects.toThrow('AI 서버의 응답을 받지 못했습니다')
  expect(await agree()).toMatchObject({ action: 'select' })
  expect(charged()).toEqual([1])
})

test('a lost answer can be requested again hours later, and is charged once', async () => {
  const { cloud, agree, charged, pass } = await withTask()
  const lose = async () => {
    void cloud.faults.dropAnswer(SELECT)
    await expect(agree()).rejects.toThrow('AI 서버의 응답을 받지 못했습니다')
  }
  await lose()
  pass(200)
  void cloud.faults.refuse(SELECT, 429, { error: '너무 잦습니다' })
  await expect(agree()).rejects.toThrow('너무 잦습니다')
  await lose()
  expect(await agree()).toMatchObject({ action: 'select' })
  expect(charged()).toEqual([1])
})

test('a balance that changed after the offer is not charged', async () => {
  const { cloud, agree, charged } = await withTask()
  cloud.setCredits(ME, { used: 50 })
  await expect(agree()).rejects.toThrow('차감 기준이 변경되었습니다')
  expect(charged()).toEqual([])
})

test('records changed after the offer are not sent, and an answer about changed records is not shown', async () => {
  const { resume, items, vesk, task, agree, sent, meanwhile } = await withTask()
  await items.rename(task.id, '비밀 계약')
  await expect(agree()).rejects.toThrow(CHANGED)
  await expect(agree()).rejects.toThrow('전송할 자료와 사용량')
  expect(sent()).toEqual([])

  const { id } = await resume.prepare(vesk, 'select')
  await expect(
    meanwhile(
      SELECT,
      () => resume.generate(vesk, id),
      () => items.remove(task.id),
    ),
  ).rejects.toThrow(CHANGED)
})

test('an offer accepted in time gets its answer even after it has expired, but is not sent later', async () => {
  const { resume, items, workspaces, vesk, agree, pass, meanwhile } = await withTask()
  const other = (await workspaces.create('여름호')).id
  await items.create({ title: '기획', workspaceId: other })
  pass(9.9)
  const answer = await meanwhile(SELECT, agree, async () => {
    pass(0.2)
    await resume.prepare(other, 'select')
    await expect(resume.prepare(vesk, 'explain')).rejects.toThrow('재개 안내를 생성 중입니다')
  })
  expect(answer).toMatchObject({ action: 'select' })
  await expect(agree()).rejects.toThrow('전송할 자료와 사용량')
})

test('without evidence, or without an open task, there is no offer', async () => {
  const { resume, items, vesk } = await openTestAi()
  await expect(resume.prepare(vesk, 'explain')).rejects.toThrow('기록이나 자료가 아직 없습니다')
  await items.create({ kind: 'note', title: '메모', workspaceId: vesk })
  await items.create({ title: '매일 물 주기', workspaceId: vesk })
  await expect(resume.prepare(vesk, 'select')).rejects.toThrow('추천할 미완료 작업이 없습니다')
  expect((await resume.prepare(vesk, 'explain')).input.evidence).toHaveLength(2)
})

test('an answer may only refer to records that were sent', async () => {
  const { resume, cloud, vesk, task } = await withTask()
  const note = { kind: 'current', text: '표지', evidenceIds: [`i:${task.id}`] }
  const cases = [
    ['select', { action: 'explain', notes: [] }, '재개 응답을'],
    ['select', { action: 'select', taskId: 'i:other' }, '추천한 작업의 근거를'],
    ['explain', { action: 'explain', notes: [note, note, note, note] }, '설명 형식을'],
    ['explain', { action: 'explain', notes: [{ ...note, kind: 'record' }] }, '설명의 근거를'],
    ['explain', { action: 'explain', notes: [{ ...note, kind: 'constructor' }] }, '설명의 근거를'],
  ] as const
  for (const [action, answer, refusal] of cases) {
    const { id } = await resume.prepare(vesk, action)
    void cloud.faults.refuse(`/ai/resume/${action}`, 200, answer)
    await expect(resume.generate(vesk, id)).rejects.toThrow(refusal)
  }
})
