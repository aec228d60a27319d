import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import type { Picture } from './take.ts'

export const signedIn = true

/** Opens a vesk with two sections and two notes beside its tasks. */
export async function openRoom(app: App): Promise<Page> {
  const window = await app.window()
  const entry = window.getByRole('button', { name: '봄호 편집' })
  if (!(await entry.isVisible())) await window.evaluate(fillRoom)
  await entry.click()
  await window.getByText('표지 문구 후보').waitFor()
  return window
}

async function fillRoom(): Promise<void> {
  const { items, workspaces, veskCards } = orvanel
  const { id: workspaceId } = await workspaces.create('봄호 편집')
  const manuscripts = await items.createSection(workspaceId, '원고 받기')
  const proofs = await items.createSection(workspaceId, '교정·교열')
  const add = (title: string, sectionId: string | null = null) =>
    items.create({ title, workspaceId, sectionId })
  const tag = ({ id, tagIds }: { id: string; tagIds: string[] }) =>
    items.setTags(id, { keep: [], names: ['표지'], seen: tagIds })

  for (const title of ['차례 확정하고 공유하기', '필자 네 분께 마감 안내 메일']) {
    await items.toggle((await add(`${title} 오늘`)).id)
  }
  const opening = await add('여는 글 초고 쓰기 오늘 14:00')
  await items.setText(opening.id, opening.title, '‘다시 피는 것들’로 시작해 볼 것')
  await items.setPriority(opening.id, 'high', null)
  await tag(await add('표지 문구 세 가지로 좁히기 내일'))
  await add('인쇄소에서 종이 견본 받기 다음 달')
  await add('판권면 이름 표기 통일하기')

  await items.toggle((await add('박서연 · 골목 식물기', manuscripts.id)).id)
  const late = await add('이도현 · 겨울을 난 화분들', manuscripts.id)
  const due = new Date(Date.now() - 2 * 86_400_000)
  const day = [due.getFullYear(), due.getMonth() + 1, due.getDate()]
  await items.setDue(late.id, day.map(part => String(part).padStart(2, '0')).join('-'))
  await add('최은재 · 봄나물 인터뷰 내일 18:00', manuscripts.id)
  await add('정하늘 · 사진 열두 장 다음 주', manuscripts.id)
  await add('1교 대조', proofs.id)
  await add('외래어 표기 목록 만들기', proofs.id)

  await veskCards.createNote(workspaceId, {
    title: '',
    body: '인쇄 감리는 목요일 오전. 별색은 쪽빛 한 도만 쓰고, 본문은 먹 하나로 맞춘다.',
  })
  const lines = ['다시 피는 것들', '느리게 오는 봄', '흙을 만지는 계절', '']
  const { item } = await veskCards.createNote(workspaceId, {
    title: '표지 문구 후보',
    body: [...lines, '세 번째는 부제로 남겨도 좋겠다. 제목은 일곱 자를 넘기지 말 것.'].join('\n'),
  })
  await tag(item)
}

async function openPicker(app: App): Promise<Page> {
  const window = await openRoom(app)
  await window.getByRole('button', { name: '베스크 설정' }).click()
  await window.getByRole('button', { name: '배경 바꾸기' }).click()
  return window
}

const hang = async (window: Page, background: string) => {
  await window.getByRole('button', { name: background, exact: true }).click()
  await window.getByRole('button', { name: '닫기', exact: true }).click()
  return window
}

export const pictures: Record<string, Picture> = {
  room: async app => hang(await openPicker(app), '그림 속 한옥'),
  'background-picker': openPicker,
  'room-paper': async app => {
    const window = await app.window()
    const dialog = window.getByRole('dialog', { name: '베스크 배경' })
    return hang((await dialog.isVisible()) ? window : await openPicker(app), '종이 바탕')
  },
}
