// Replaces a language model with simple rules. Each checks its input, and equal input gives an equal answer.
import { check, filledText, list, malformed, members, text, uuid } from './input.ts'

export function selectTask(input: unknown) {
  const tasks = readRecords(input).evidence.filter(({ kind }) => kind === 'current_task')
  const task =
    tasks.find(({ status }) => status === 'in_progress') ??
    tasks.find(({ status }) => status === 'todo' || status === 'waiting')
  return { action: 'select', taskId: task?.id ?? null }
}

const NOTES = [
  {
    kind: 'record',
    cites: ['session', 'group_session'],
    opening: { ko: '최근에 남긴 기록', en: 'Latest records' },
  },
  {
    kind: 'current',
    cites: ['current_task', 'current_note'],
    opening: { ko: '지금 저장된 작업과 노트', en: 'Tasks and notes as they are now' },
  },
  {
    kind: 'reference',
    cites: ['activity', 'excerpt'],
    opening: { ko: '그때 살펴본 자료', en: 'Materials viewed at the time' },
  },
]
const UNTITLED = { ko: '제목 없음', en: 'Untitled' }

export function explainRecords(input: unknown, taskId: unknown) {
  const { language, evidence } = readRecords(input)
  evidence.sort((a, b) => Number(b.id === taskId) - Number(a.id === taskId))
  const notes = NOTES.flatMap(({ kind, cites, opening }) => {
    const cited = evidence.filter(entry => cites.includes(entry.kind)).slice(0, 6)
    if (cited.length === 0) return []
    const named = cited.map(({ title }) => `‘${[...title].slice(0, 20).join('') || UNTITLED[language]}’`)
    const text = `${opening[language]}: ${[...new Set(named)].join(', ')}.`
    return { kind, text, evidenceIds: cited.map(({ id }) => id) }
  })
  return { action: 'explain', notes }
}

function readRecords(input: unknown) {
  const { workspace, language, evidence } = members(input, ['workspace', 'language', 'evidence'])
  text(workspace, 200)
  check(language === 'ko' || language === 'en')
  const entries = list(evidence, 37).map(value => {
    const entry = members(value, ['id', 'kind', 'text'], ['title', 'url', 'truncated', 'status', 'stateName'])
    text(entry.text, 2600)
    const kind = text(entry.kind, 20)
    check(NOTES.some(({ cites }) => cites.includes(kind)))
    return { id: filledText(entry.id, 100), kind, title: text(entry.title ?? '', 300), status: entry.status }
  })
  return { language, evidence: entries } as const
}

const LINE_PREFIX = /^\s*(?:(?:[-*]|\d+[.)])\s+)?(?:\[[ xX]\]\s*)?/
const TO_DO = /해야|하기|할 것|need to|have to|todo/i
/** An English request begins with a verb. */
const REQUEST =
  /^(please )?(ask|book|bring|buy|call|check|choose|clean|compare|email|find|finish|fix|measure|order|paint|pay|pick|prepare|print|read|reply|review|send|tell|update|visit|write)\b/i

export function findTasks(input: unknown) {
  const note = members(input, ['title', 'body'])
  text(note.title, 24_000)
  const segmenter = new Intl.Segmenter('ko', { granularity: 'sentence' })
  const spans = []
  let sentences = 0
  for (const line of filledText(note.body, 24_000).matchAll(/[^\r\n]+/g)) {
    const prefix = LINE_PREFIX.exec(line[0])![0]
    for (const { segment, index } of segmenter.segment(line[0].slice(prefix.length))) {
      const sentence = segment.trim()
      if (!sentence) continue
      if (++sentences > 32) throw malformed('한 번에 32구절까지 찾을 수 있습니다. 본문 범위를 좁혀 주세요')
      if (!prefix.includes('[ ]') && !TO_DO.test(sentence) && !REQUEST.test(sentence)) continue
      const start = line.index + prefix.length + index + segment.indexOf(sentence)
      spans.push({ start, end: start + sentence.length, text: sentence })
    }
  }
  return spans
}

export function classifyCapture(input: unknown) {
  const capture = members(input, ['text', 'kind', 'destinations'])
  const line = filledText(capture.text, 2000).toLowerCase()
  check(capture.kind === 'task' || capture.kind === 'note')
  const destinations = list(capture.destinations, 128).map(value => {
    const place = members(value, ['workspaceId', 'workspaceName', 'sectionId', 'sectionName'])
    return {
      workspaceId: uuid(place.workspaceId),
      sectionId: place.sectionId === null ? null : uuid(place.sectionId),
      name: filledText(place.sectionId === null ? place.workspaceName : place.sectionName, 300),
    }
  })
  const named = destinations.filter(({ name }) => line.includes(name.toLowerCase()))
  const found = named.find(({ sectionId }) => sectionId !== null) ?? named[0]
  return found ? { workspaceId: found.workspaceId, sectionId: found.sectionId } : null
}
