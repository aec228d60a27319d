import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { App } from '../support/app.ts'
import { choosePictures, type PictureFile, transferOf } from '../support/picture-files.ts'
import type { Picture } from './take.ts'

export const signedIn = true

const room = (name: string) => join(import.meta.dirname, `../../renderer/assets/rooms/${name}.jpg`)
const photo = (name: string, of: string): PictureFile => ({
  name,
  mimeType: 'image/jpeg',
  buffer: readFileSync(room(of)),
})

async function openBoard(app: App): Promise<Page> {
  const page = await app.window()
  if (await page.locator('.card.is-image').first().isVisible()) return page
  await page.setViewportSize({ width: 1280, height: 800 })
  await page.evaluate(async target => {
    const { id } = await orvanel.workspaces.create('봄호 편집')
    await orvanel.items.create({ title: '표지 사진 고르기 내일', workspaceId: id })
    await orvanel.veskCards.createNote(id, {
      title: '표지 문구 후보',
      body: '다시 피는 것들\n느리게 오는 봄',
    })
    await orvanel.workspaces.addResource(id, { kind: 'file', target, label: '책방 창가.jpg' })
  }, room('rainy-cafe'))
  await page.getByRole('button', { name: '봄호 편집' }).click()
  await choosePictures(page, [
    photo('표지 시안 B.jpg', 'jeju-studio'),
    photo('서촌 골목에서 찍은 사진 가운데 가장 긴 이름을 가진 것.jpg', 'hanok-illustration'),
    { name: '스캔 원고.png', mimeType: 'image/png', buffer: Buffer.from('not a picture') },
  ])
  await page.locator('.card.is-image img').nth(1).waitFor()
  await page.evaluate(async () => {
    const [vesk] = await orvanel.workspaces.list()
    const [image] = await orvanel.images.list(vesk!.id)
    await orvanel.images.setTags(image!.id, { keep: [], names: ['표지'], seen: [] })
  })
  await page.locator('.photo .tag').waitFor()
  return page
}

async function fillTrash(): Promise<void> {
  const { items, images, sessions, workspaces } = orvanel
  const [vesk] = await workspaces.list()
  const workspaceId = vesk!.id
  const body =
    '옥인동에서 찍은 사진만 모은다. 한 집에 한 장씩, 모두 서른 장.\n허락받지 못한 사진은 걸지 않는다.'
  await items.remove((await items.create({ title: '이웃 사진 전시 메모', kind: 'note', body })).id)
  await items.remove((await items.create({ title: '활자 견본책 빌리기', workspaceId })).id)
  await images.bin((await images.list(workspaceId))[0]!.id)
  const { session } = await sessions.start((await workspaces.create('번역 원고')).id)
  await sessions.discard(session.id)
  await workspaces.delete(workspaceId)
}

async function openTrash(app: App): Promise<Page> {
  const page = await app.window()
  if (await page.locator('.bin').isVisible()) return page
  await openBoard(app)
  const question = page.getByRole('button', { name: '그만 올리기' })
  if (!(await question.isVisible())) await page.getByRole('button', { name: '휴지통', exact: true }).click()
  await question.click()
  await page.evaluate(fillTrash)
  const rows = page.locator('.bin li')
  await rows.filter({ hasText: '지워진 베스크' }).first().getByRole('button', { name: '복구' }).click()
  await rows.getByRole('button', { name: '내용 보기' }).click()
  await rows.filter({ hasText: '활자' }).hover()
  return page
}

export const pictures: Record<string, Picture> = {
  'board-pictures': openBoard,
  'picture-preview': async app => {
    const page = await openBoard(app)
    await page.locator('.card.is-image', { hasText: '표지' }).locator('.picture-open').first().click()
    await page.locator('.preview img').waitFor()
    return page
  },
  'picture-file-preview': async app => {
    const page = await openBoard(app)
    await page.keyboard.press('Escape')
    await page.getByRole('button', { name: '책방 창가.jpg 미리보기' }).click()
    await page.locator('.preview .file-picture img').waitFor()
    return page
  },
  'floating-picture': async app => {
    const page = await app.window()
    await page.getByRole('button', { name: '플로팅' }).click()
    const floating = await app.window('floating')
    await floating.locator('img').waitFor()
    return floating
  },
  'picture-drop': async app => {
    const page = await openBoard(app)
    await page.getByRole('button', { name: '닫기', exact: true }).click()
    await page.locator('.preview').waitFor({ state: 'detached' })
    const dataTransfer = await transferOf(page, [photo('a.jpg', 'small/coworking')])
    await page.locator('.cards').dispatchEvent('dragenter', { dataTransfer })
    return page
  },
  'uploads-leave': async app => {
    const page = await openBoard(app)
    await page.mouse.move(700, 700)
    await page.getByRole('button', { name: '휴지통', exact: true }).click()
    await page.getByRole('button', { name: '기다리기' }).waitFor()
    return page
  },
  trash: openTrash,
  'trash-narrow': async app => {
    const page = await openTrash(app)
    await page.setViewportSize({ width: 560, height: 800 })
    await page.locator('.bin .purge').first().click()
    return page
  },
}
