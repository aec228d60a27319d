import { expect, onTestFinished, test } from 'vitest'
import { LateTrash } from '#main/database/trash-time.ts'
import { openTestItems } from '#main/items/testing.ts'
import { download, openTestAccount } from '#main/sync/testing.ts'
import { ImageTrash, type ImageTrashDeps } from './image-trash.ts'

test('a picture whose deletion arrives a month late has its days in the trash from then', async () => {
  const { db, sync, end } = await openTestAccount()
  onTestFinished(end)
  const { images } = await openTestItems(db)
  const [long, lately] = ['2026-01-05T09:00:00.000Z', '2026-02-20T09:00:00.000Z']
  const vesk = (id: string, deleted_at: string | null) => ({
    table: 'workspaces',
    id,
    row: { name: id, sort_order: 0, created_at: long, updated_at: long, deleted_at },
  })
  const picture = (id: string, workspace_id: string, deleted_at: string | null) => ({
    table: 'images',
    id,
    row: {
      workspace_id,
      storage_attempt: '1',
      name: id,
      mime: 'image/png',
      width: 1,
      height: 1,
      bytes: 1,
      created_at: long,
      updated_at: long,
      deleted_at,
    },
  })
  await download(sync, [
    vesk('잡지', null),
    vesk('지난 호', long),
    picture('표지', '잡지', long),
    picture('삽화', '지난 호', null),
    picture('약도', '잡지', lately),
  ])
  await new LateTrash(db).notice(new Date('2026-03-02T09:00:00.000Z'))

  const trash = new ImageTrash({ db, images } as ImageTrashDeps)
  expect((await trash.list()).map(({ id, purgeAt }) => [id, purgeAt]).sort()).toEqual([
    ['삽화', '2026-04-01T09:00:00.000Z'],
    ['약도', '2026-03-22T09:00:00.000Z'],
    ['표지', '2026-04-01T09:00:00.000Z'],
  ])
})
