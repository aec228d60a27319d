import { beforeEach, expect, test } from 'vitest'
import { openTestVesks, type TestVesks } from './testing.ts'

let here: TestVesks
beforeEach(async () => {
  here = await openTestVesks()
})

test('vesks are put into a group and stay when it is deleted', async () => {
  const created = here.clock.now().toISOString()
  const group = await here.groups.create(' 회사 ')
  expect(group).toEqual({
    ...{ id: expect.any(String), name: '회사', sortOrder: 0, createdAt: created, updatedAt: created },
  })
  const inside = await here.workspaces.create('기획')
  const outside = await here.workspaces.create('독서')

  const assigned = here.pass(1)
  await here.groups.assign(inside.id, group.id)
  expect(await here.workspaceRepo.list()).toEqual([
    { ...inside, groupId: group.id, updatedAt: assigned },
    outside,
  ])

  const { session } = await here.sessions.startGroup(group.id)
  await here.sessions.stop(session.id, '')
  expect(await here.groups.rename(group.id, '직장')).toMatchObject({ name: '직장', updatedAt: assigned })
  const removed = here.pass(1)
  await here.groups.delete(group.id)
  expect(await here.groups.list()).toEqual([])
  expect(await here.workspaceRepo.list()).toEqual([{ ...inside, updatedAt: removed }, outside])
  expect(await here.rows('sessions')).toMatchObject([{ group_id: group.id, workspace_name: '직장' }])
  await expect(here.groups.delete(group.id)).rejects.toThrow('그룹을 찾을 수 없습니다')
  await expect(here.groups.delete(group as never)).rejects.toThrow('그룹을 확인하세요')
})

test('a new vesk, group or resource comes last, also after others were deleted', async () => {
  const { workspaces, groups } = here
  const vesk = await workspaces.create('논문')
  const lists = {
    vesks: {
      add: (name: string) => workspaces.create(name),
      remove: (id: string) => workspaces.delete(id),
      names: async () => (await workspaces.list()).slice(1).map(({ name }) => name),
    },
    groups: {
      add: (name: string) => groups.create(name),
      remove: (id: string) => groups.delete(id),
      names: async () => (await groups.list()).map(({ name }) => name),
    },
    resources: {
      add: async (name: string) =>
        (await workspaces.addResource(vesk.id, 'url', 'https://example.com', name)).resources.at(-1)!,
      remove: (id: string) => workspaces.removeResource(vesk.id, id),
      names: async () => (await workspaces.get(vesk.id)).resources.map(({ label }) => label),
    },
  }
  for (const { add, remove, names } of Object.values(lists)) {
    const old = [await add('하나'), await add('둘'), await add('셋')]
    for (const { id } of old.slice(0, 2)) await remove(id)
    here.pass(1)
    for (const name of ['넷', '다섯', '여섯']) await add(name)
    expect(await names()).toEqual(['셋', '넷', '다섯', '여섯'])
  }
})

test('names have 1 to 120 characters', async () => {
  const longest = '가'.repeat(120)
  expect(await here.groups.create(` ${longest} `)).toMatchObject({ name: longest })
  for (const name of [' ', `${longest}가`, 7 as never]) {
    await expect(here.groups.create(name)).rejects.toThrow('그룹 이름은 1–120자로 입력하세요')
  }
  expect(await here.groups.list()).toHaveLength(1)
})

test('a vesk goes only into a group that exists', async () => {
  const vesk = await here.workspaces.create('기획')
  const group = await here.groups.create('회사')
  await here.groups.delete(group.id)
  const refused = [
    [vesk.id, group.id, '그룹을 찾을 수 없습니다'],
    [vesk.id, undefined, '베스크와 그룹을 확인하세요'],
    ['gone', null, '베스크를 찾을 수 없습니다'],
  ] as const
  for (const [workspaceId, groupId, message] of refused) {
    await expect(here.groups.assign(workspaceId, groupId as null)).rejects.toThrow(message)
  }
  expect(await here.workspaceRepo.list()).toEqual([vesk])
})
