import { beforeEach, expect, test } from 'vitest'
import { openTestItems, type TestItems } from '#main/items/testing.ts'
import { TagService } from '#main/tags/tag-service.ts'
import type { Image } from '#shared/records/image.ts'

let app: TestItems
let image: Image
beforeEach(async () => {
  app = await openTestItems()
  const workspaceId = (await app.workspaces.create('업무')).id
  image = {
    ...{
      id: 'a',
      workspaceId,
      storageAttempt: 's',
      name: 'p.png',
      mime: 'image/png',
      width: 2,
      height: 3,
      bytes: 4,
    },
    ...{ createdAt: '2026-01', updatedAt: '2026-01', deletedAt: null, tagIds: [] },
  }
  await app.images.insertOrIgnore(image)
})

test('a picture goes to the trash once and back to its own vesk', async () => {
  const { images } = app
  const other = (await app.workspaces.create('학습')).id
  await images.insertOrIgnore({ ...image, name: 'other.png' })
  expect(await images.list(image.workspaceId)).toEqual([image])

  const binned = await images.bin('a', '2026-02')
  expect(await images.bin('a', '2026-03')).toEqual(binned)
  expect([await images.list(), await images.listTrash()]).toEqual([[], [binned]])

  const restore = (vesk: string, seen = '2026-02') => images.restore('a', vesk, seen, '2026-04')
  await expect(restore(image.workspaceId, '2026-01')).rejects.toThrow('다른 곳에서 휴지통이 바뀌었습니다')
  await expect(restore('gone')).rejects.toThrow('되살릴 베스크를 골라 주세요')
  await expect(restore(other)).rejects.toThrow('이미지는 원래 베스크로 되살릴 수 있습니다')
  expect(await restore(image.workspaceId)).toEqual({ ...image, updatedAt: '2026-04' })
  await expect(restore(image.workspaceId)).rejects.toThrow('휴지통에 있는 이미지가 아닙니다')

  await app.workspaces.delete(image.workspaceId)
  const deletedAt = (await images.get('a'))!.deletedAt!
  expect(await restore(other, deletedAt)).toMatchObject({ workspaceId: other, deletedAt: null })
})

test('a picture added to a vesk that another device deleted is in the trash, and can be restored or purged', async () => {
  const { images } = app
  const other = (await app.workspaces.create('학습')).id
  const deletedAt = app.clock.now().toISOString()
  await app.db.execute('UPDATE workspaces SET deleted_at = ? WHERE id = ?', [deletedAt, image.workspaceId])
  expect([await images.list(), await images.listTrash()]).toEqual([[], [{ ...image, deletedAt }]])

  await images.settleBin('a', deletedAt)
  expect(await app.rows('images')).toMatchObject([{ deleted_at: deletedAt }])
  expect(await images.restore('a', other, deletedAt, '2026-04')).toMatchObject({ workspaceId: other })
  expect(await images.list()).toHaveLength(1)
})

test('pictures carry tags like items', async () => {
  const tags = new TagService({ db: app.db, items: app.repo, images: app.images, clock: app.clock })
  const tagged = await tags.setImage('a', { names: ['벽'], keep: [], seen: [] })
  expect(await app.images.get('a')).toEqual(tagged)
  expect(await tags.usage('벽')).toEqual({ items: 0, images: 1 })
  await app.images.bin('a', '2026-02')
  await expect(tags.setImage('a', { names: [], keep: [], seen: tagged.tagIds })).rejects.toThrow(
    '이미지를 찾을 수 없',
  )
})
