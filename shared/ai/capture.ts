import { jsonBytes } from '../body/hash.ts'
import { refusal } from '../language/refusal.ts'
import type {
  CaptureClassification,
  CaptureClassificationInput,
  CaptureDestination,
  CaptureDraft,
} from '../records/ai.ts'
import { fieldsOf, hasKeys, isFilledUpTo, isUuid } from '../records/reading.ts'

export const CAPTURE_OPTION_LIMIT = 128
export const CAPTURE_REQUEST_BYTES = 48_000
export const CAPTURE_MODEL = 'jev-1.13.0'
const CAPTURE_INPUT_BYTES = 24_000

/** The only part of an offer that is sent, and that the window shows for consent. */
export const captureInput = ({ text, kind, destinations }: CaptureClassificationInput) => ({
  text,
  kind,
  destinations,
})

export function readCaptureDraft(value: unknown): CaptureDraft {
  const { kind, text } = fieldsOf(value)
  const readable =
    hasKeys(value, ['kind', 'text']) && (kind === 'task' || kind === 'note') && isFilledUpTo(text, 2000)
  if (!readable) throw refusal('enterUpTo2000CharactersForASuggestion')
  return { kind, text }
}

export function readCaptureClassificationInput(value: unknown): CaptureClassificationInput {
  if (!hasKeys(value, ['kind', 'text', 'destinations'])) throw refusal('checkTheInputForYourSuggestion')
  const { destinations, ...rest } = value
  const draft = readCaptureDraft(rest)

  const fits =
    Array.isArray(destinations) &&
    destinations.length >= 1 &&
    destinations.length <= CAPTURE_OPTION_LIMIT &&
    jsonBytes(value) <= CAPTURE_INPUT_BYTES
  if (!fits) throw refusal('theDestinationListIsEmptyOrTooLargeFor')

  const readable =
    destinations.every(isDestination) &&
    (draft.kind === 'task' || destinations.every(({ sectionId }) => sectionId === null)) &&
    areDistinct(destinations.map(({ workspaceId, sectionId }) => `${workspaceId} ${sectionId}`))
  if (!readable) throw refusal('checkTheVeskAndSectionDestinations')

  const vesks = destinations.filter(({ sectionId }) => sectionId === null)
  const names = new Map(vesks.map(({ workspaceId, workspaceName }) => [workspaceId, workspaceName]))
  const related =
    destinations.every(({ workspaceId, workspaceName }) => names.get(workspaceId) === workspaceName) &&
    areDistinct(destinations.flatMap(({ sectionId }) => sectionId ?? []))
  if (!related) throw refusal('checkWhichVeskOwnsEachSection')

  const input = { ...draft, destinations }
  if (jsonBytes(modelRequest(input)) > CAPTURE_REQUEST_BYTES)
    throw refusal('theVeskAndSectionListIsTooLargeFor')
  return input
}

export function readCaptureClassification(
  value: unknown,
  offered: CaptureDestination[],
): CaptureClassification {
  if (value === null) return null
  const found =
    hasKeys(value, ['workspaceId', 'sectionId']) &&
    offered.find(
      ({ workspaceId, sectionId }) => workspaceId === value.workspaceId && sectionId === value.sectionId,
    )
  if (!found) throw refusal('couldNotVerifyTheVeskSuggestion')
  return { workspaceId: found.workspaceId, sectionId: found.sectionId }
}

function isDestination(value: unknown): value is CaptureDestination {
  return (
    hasKeys(value, ['workspaceId', 'workspaceName', 'sectionId', 'sectionName']) &&
    isUuid(value.workspaceId) &&
    isFilledUpTo(value.workspaceName, 300) &&
    (value.sectionId === null
      ? value.sectionName === null
      : isUuid(value.sectionId) && isFilledUpTo(value.sectionName, 300))
  )
}

const areDistinct = (texts: string[]) => new Set(texts).size === texts.length

/** The server's request to its model; built here only to measure its size. */
const modelRequest = ({ text, kind, destinations }: CaptureClassificationInput) => ({
  model: CAPTURE_MODEL,
  state: { text, kind },
  question: {
    text: 'Where does this capture belong?',
    options: [
      ...destinations.map(
        ({ workspaceName, sectionName }) => `${workspaceName} › ${sectionName ?? '(no section)'}`,
      ),
      'Leave it unassigned',
    ],
  },
})
