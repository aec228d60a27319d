import { refusal } from '#shared/language/refusal.ts'
import type { SearchBatchResult } from '#shared/records/calendar.ts'
import { fieldsOf, isText } from '#shared/records/reading.ts'

/** Reports each line of a batch search as it arrives. Fails if the last line, which marks the end, is missing. */
export async function readSearchResults(
  response: Response,
  receive: (result: SearchBatchResult) => void,
  signal: AbortSignal,
): Promise<void> {
  if (!response.body || !response.headers.get('content-type')?.startsWith('application/x-ndjson')) {
    await response.body?.cancel()
    throw unreadable()
  }
  const decoder = new TextDecoder()
  let rest = ''
  let isDone = false
  // Leaving the loop cancels the response.
  for await (const chunk of response.body) {
    signal.throwIfAborted()
    const lines = (rest + decoder.decode(chunk, { stream: true })).split('\n')
    rest = lines.pop()!
    for (const line of lines) {
      const value = readLine(line)
      if (value === 'done') isDone = true
      else receive(value)
    }
  }
  if (!isDone || rest + decoder.decode()) throw incomplete()
}

function readLine(line: string): SearchBatchResult | 'done' {
  let value: unknown
  try {
    value = JSON.parse(line)
  } catch {
    throw unreadable()
  }
  const { done, calendarId, page, error } = fieldsOf(value)
  if (done === true) return 'done'
  if (!isText(calendarId) || !(page || isText(error))) throw incomplete()
  return value as SearchBatchResult
}

const unreadable = () => refusal('couldNotReadTheSearchResults')
const incomplete = () => refusal('couldNotCompleteTheCalendarSearchTryAgain')
