import type { Page } from 'playwright-core'

interface Task {
  title: string
  vesk?: string
  /** Days from today. */
  due?: number
  /** In the form in which a user types it. */
  horizon?: string
  recur?: string
  time?: string
  tags?: string[]
  priority?: 'high' | 'medium'
  deadline?: number
  state?: string
  done?: boolean
}

export interface Work {
  /** The first two belong to the group. */
  vesks: string[]
  group: string
  /** An additional state of the first vesk. */
  state: string
  tasks: Task[]
  notes: [vesk: string, title: string, tags: string[], lines: string[]][]
}

/** Adds a user's vesks, tasks and notes to the open profile, dated relative to today. */
export const fillMagazine = (page: Page, work = magazine): Promise<void> =>
  page.evaluate(async ({ vesks, group, state, tasks, notes }) => {
    const { items, workspaces, groups, taskStates } = orvanel
    const day = (days: number) => {
      const date = new Date()
      date.setDate(date.getDate() + days)
      return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
        .map(part => String(part).padStart(2, '0'))
        .join('-')
    }
    const ids: Record<string, string> = {}
    for (const name of vesks) ids[name] = (await workspaces.create(name)).id
    const { id: groupId } = await groups.create(group)
    for (const name of vesks.slice(0, 2)) await groups.assign(ids[name]!, groupId)
    await taskStates.create(ids[vesks[0]!]!, state)
    const states = await taskStates.list()

    for (const task of tasks) {
      const workspaceId = task.vesk ? ids[task.vesk]! : null
      const inVesk = states.find(({ workspaceId: vesk, name }) => vesk === workspaceId && name === task.state)
      const { id } = await items.create({
        title: [task.title, task.horizon, task.recur].filter(Boolean).join(' '),
        workspaceId,
        priority: task.priority ?? null,
        stateId: inVesk?.id ?? null,
        ...(task.due !== undefined && { dueDate: day(task.due) }),
      })
      if (task.time) await items.setTime(id, task.time, null)
      if (task.tags) await items.setTags(id, { keep: [], names: task.tags, seen: [] })
      if (task.deadline) await items.setDeadline(id, day(task.deadline), null)
      if (task.done) await items.toggle(id)
    }
    for (const [vesk, title, tags, lines] of notes) {
      const body = lines.join('\n')
      const { id } = await items.create({ kind: 'note', title, body, workspaceId: ids[vesk]! })
      if (tags.length > 0) await items.setTags(id, { keep: [], names: tags, seen: [] })
    }
  }, work)

/** The data of someone who makes a magazine, translates a book and opens a bookshop. */
export const magazine: Work = {
  vesks: ['봄호 편집', '인터뷰 정리', '번역 원고', '서촌 책방', '집안일'],
  group: '잡지 일',
  state: '답 기다림',
  tasks: [
    { title: '작업실 책장 다시 짜기', vesk: '집안일' },
    { title: '필름 카메라 수리 맡기기' },
    { title: '여름호 주제 후보 모으기', vesk: '봄호 편집' },
    { title: '책방 회원 제도 공부하기', vesk: '서촌 책방' },
    { title: '영어 원서 한 권 끝까지 읽기' },
    {
      title: '이도현 필자에게 원고 재촉하기',
      vesk: '봄호 편집',
      due: -2,
      tags: ['전화'],
      state: '답 기다림',
    },
    {
      title: '여는 글 초고 쓰기',
      vesk: '봄호 편집',
      due: 0,
      time: '14:00',
      priority: 'high',
      state: '진행 중',
    },
    { title: '3장 초역 마치기', vesk: '번역 원고', due: 0, time: '16:30' },
    { title: '화분 물 주기', vesk: '집안일', due: 0 },
    { title: '디자이너에게 판형 답장하기', vesk: '봄호 편집', due: 0 },
    {
      title: '책방 임대차 계약서 다시 읽고 물어볼 것 적기',
      vesk: '서촌 책방',
      due: 0,
      priority: 'medium',
    },
    { title: '인쇄소 견적 확인', vesk: '봄호 편집', due: 0, time: '11:30', done: true },
    { title: '표지 문구 세 가지로 좁히기', vesk: '봄호 편집', due: 1, tags: ['표지'], state: '진행 중' },
    { title: '봄나물 인터뷰 녹취 풀기', vesk: '인터뷰 정리', due: 1, time: '18:00', state: '진행 중' },
    { title: '인쇄소에서 종이 견본 받기', vesk: '봄호 편집', horizon: '이번 주' },
    { title: '원고 재촉 전화', vesk: '봄호 편집', recur: '매주 금', tags: ['전화'] },
    { title: '4장 용어집 정리', vesk: '번역 원고', horizon: '이번 주' },
    { title: '책방 간판 업체 두 곳 비교하기', vesk: '서촌 책방', horizon: '이번 주', priority: 'medium' },
    { title: '판권면 이름 표기 통일하기', vesk: '봄호 편집', due: 8 },
    { title: '1교 대조', vesk: '봄호 편집', due: 11, deadline: 13 },
    { title: '번역 원고 전반부 보내기', vesk: '번역 원고', horizon: '이번 달', priority: 'high' },
    { title: '부가세 자료 정리', horizon: '이번 달' },
    { title: '정기 구독자 명단 확인', vesk: '봄호 편집', due: 15 },
    { title: '여름호 인쇄 일정 잡기', vesk: '봄호 편집', due: 60 },
    { title: '책방 문 여는 날 정하기', vesk: '서촌 책방', horizon: '올해' },
    { title: '건강 검진 예약', horizon: '올해' },
  ],
  notes: [
    [
      '봄호 편집',
      '여는 글에 쓸 문장',
      ['글'],
      ['겨울을 난 화분은 잎이 적다. 대신 줄기가 굵다.', '버틴 것과 기다린 것은 어떻게 다른가.'],
    ],
    [
      '봄호 편집',
      '편집 회의 3월 9일',
      ['회의'],
      [
        '차례는 여덟 꼭지로 줄이기로 함',
        '사진 꼭지를 가운데 두고 앞뒤로 긴 글',
        '박서연 원고는 그대로, 이도현 원고는 한 번 더 통화',
        '판형은 지난 호와 같게, 종이만 한 단계 얇게',
        '다음 회의에서 표지 두 안 중 하나로 정한다',
      ],
    ],
    ['봄호 편집', '인쇄 감리는 목요일 오전', [], ['별색은 쪽빛 한 도만 쓰고, 본문은 먹 하나로 맞춘다.']],
    [
      '봄호 편집',
      '표지 문구 후보',
      ['표지'],
      [
        '다시 피는 것들',
        '느리게 오는 봄',
        '흙을 만지는 계절',
        '세 번째는 부제로 남겨도 좋겠다. 제목은 일곱 자를 넘기지 말 것.',
      ],
    ],
    ['번역 원고', '옮긴이 말', [], ['첫 줄은 아직 비워 둔다. 끝까지 옮긴 다음에 쓴다.']],
    [
      '번역 원고',
      '3장에서 막힌 곳',
      ['번역'],
      [
        '두 번째 문단의 말장난은 소리보다 뜻을 살린다. 각주는 달지 않는다.',
        '87쪽 시 인용은 허락받은 번역을 쓸 것',
      ],
    ],
    [
      '번역 원고',
      '용어집',
      ['번역'],
      ['threshold: 문턱, 문지방은 쓰지 않음', 'to dwell: 머물다 (살다 ×)', 'commons: 함께 쓰는 땅'],
    ],
    [
      '서촌 책방',
      '첫 달에 놓을 책 서른 권',
      [],
      [
        '식물, 손으로 하는 일, 동네 이야기 세 칸으로 나눈다. 칸마다 얇은 책을 앞에.',
        '시집 다섯 권은 계산대 옆',
      ],
    ],
    [
      '서촌 책방',
      '책장 치수',
      [],
      ['안쪽 벽 312cm, 창 아래 높이 74cm', '문 왼쪽은 기둥 때문에 28cm까지만', '계산대 뒤는 비워 둔다'],
    ],
  ],
}

export const magazineInEnglish: Work = {
  vesks: ['Spring issue', 'Interviews', 'Translation', 'Seochon bookshop', 'Home'],
  group: 'Magazine',
  state: 'Waiting for an answer',
  tasks: [
    { title: 'Rebuild the studio bookshelves', vesk: 'Home' },
    { title: 'Send the film camera in for repair' },
    { title: 'Study how other bookshops run their membership programmes', vesk: 'Seochon bookshop' },
    { title: 'Chase Dohyun about his manuscript', vesk: 'Spring issue', due: -2, tags: ['phone'] },
    {
      title: 'Write the first draft of the editor’s letter',
      vesk: 'Spring issue',
      due: 0,
      time: '14:00',
      priority: 'high',
    },
    { title: 'Finish the rough translation of chapter 3', vesk: 'Translation', due: 0, time: '16:30' },
    { title: 'Water the plants', vesk: 'Home', due: 0 },
    { title: 'Check the printer’s quote', vesk: 'Spring issue', due: 0, time: '11:30', done: true },
    { title: 'Narrow the cover lines down to three', vesk: 'Spring issue', due: 1, tags: ['cover'] },
    {
      title: 'Transcribe the spring greens interview',
      vesk: 'Interviews',
      due: 1,
      time: '18:00',
      state: 'In progress',
    },
    {
      title: 'Compare two sign makers for the shop',
      vesk: 'Seochon bookshop',
      horizon: 'this week',
      priority: 'medium',
    },
    { title: 'Unify the names in the imprint', vesk: 'Spring issue', due: 8 },
    { title: 'Collate first proofs', vesk: 'Spring issue', due: 11, deadline: 13 },
    { title: 'Gather VAT receipts', horizon: 'this month' },
    { title: 'Settle the opening day', vesk: 'Seochon bookshop', horizon: 'this year' },
  ],
  notes: [
    ['Spring issue', 'Cover lines', ['cover'], ['Things that bloom again', 'A spring that comes slowly']],
    ['Translation', 'Glossary', [], ['threshold: never “doorsill”']],
    ['Seochon bookshop', 'Shelf sizes', [], ['Back wall 312 cm, 74 cm under the window']],
  ],
}
