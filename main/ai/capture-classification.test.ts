import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { openTestAi } from '#tests/support/ai.ts'

const PATH = '/ai/capture-classification'
const CHANGED = '베스크·섹션이 바뀌었습니다'
const draft = { kind: 'task', text: '표지 사진 고르기' } as const

async function withOffer() {
  const ai = await openTestAi()
  const section = await ai.items.createSection(ai.vesk, '표지')
  const capture = ai.captureClassification
  const offer = await capture.prepare(draft)
  return { ...ai, capture, section, offer, agree: () => capture.suggest(offer.id) }
}

test('after consent, the line is sent with the offered destinations, and a lost answer is charged once', async () => {
  const { capture, cloud, vesk, section, offer, agree, sent, charged, pass } = await withOffer()
  const place = { workspaceId: vesk, workspaceName: '봄호', sectionId: null, sectionName: null }
  const destinations = [place, { ...place, sectionId: section.id, sectionName: '표지' }]
  expect((await capture.prepare({ ...draft, kind: 'note' })).destinations).toEqual([place])
  expect(sent()).toEqual([])

  void cloud.faults.dropAnswer(PATH)
  await expect(agree()).rejects.toThrow('응답을 받지 못했습니다')
  pass(11)
  await capture.prepare(draft)
  expect(await agree()).toEqual({ workspaceId: vesk, sectionId: section.id })
  expect(sent()[1]).toEqual({ id: offer.id, quote: offer.usage.quote, input: { ...draft, destinations } })
  expect(charged()).toEqual([1])
})

test('the answer is one of the offered destinations or none', async () => {
  const { cloud, section, agree } = await withOffer()
  void cloud.faults.refuse(PATH, 200, null)
  expect(await agree()).toBeNull()
  void cloud.faults.refuse(PATH, 200, { workspaceId: randomUUID(), sectionId: section.id })
  await expect(agree()).rejects.toThrow('베스크 추천 응답을 확인하지 못했습니다')
})

test('after a change of the destinations, nothing is sent and no answer is shown', async () => {
  const { items, section, agree, meanwhile, sent } = await withOffer()
  await expect(meanwhile(PATH, agree, () => items.removeSection(section.id, section))).rejects.toThrow(
    CHANGED,
  )
  await expect(agree()).rejects.toThrow(CHANGED)
  expect(sent()).toHaveLength(1)
})

test('an offer accepted in time gets its answer even after it has expired, but is not sent later', async () => {
  const { capture, vesk, agree, pass, meanwhile } = await withOffer()
  pass(9.9)
  const answer = await meanwhile(PATH, agree, async () => {
    await expect(agree()).rejects.toThrow('베스크를 추천하고 있습니다')
    pass(0.2)
    await capture.prepare(draft)
  })
  expect(answer).toMatchObject({ workspaceId: vesk })
  await expect(agree()).rejects.toThrow('보낼 내용과 베스크 목록을')
})

test('there is no offer for a line that is too long, in a seventeenth window or in a profile without vesks', async () => {
  const { capture, workspaces, vesk, offer } = await withOffer()
  await expect(capture.prepare({ ...draft, text: '가'.repeat(2001) })).rejects.toThrow('2,000자 이내로')
  for (let open = 1; open < 16; open++) await capture.prepare(draft)
  await expect(capture.prepare(draft)).rejects.toThrow('열어 둔 베스크 추천을')
  await capture.release(offer.id)
  await capture.prepare({ ...draft, text: '가'.repeat(2000) })
  await workspaces.delete(vesk)
  await expect(capture.prepare(draft)).rejects.toThrow('먼저 베스크를 하나 만들어 주세요')
})
