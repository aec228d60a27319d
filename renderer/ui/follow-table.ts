import type { TableName } from '#shared/records/tables.ts'
import { stripIpcError } from './ipc-error.ts'

/**
 * Reads now and whenever a table changes, until the answer is called; only the newest read has a say. A failure
 * leaves what is shown.
 */
export function followTable<Answer>(
  table: TableName,
  read: () => Promise<Answer>,
  take: (answer: Answer) => void,
  fail: (error: string) => void = () => {},
): () => void {
  let newest = 0
  const readAgain = () => {
    newest += 1
    const turn = newest
    read().then(
      answer => turn === newest && take(answer),
      failure => turn === newest && fail(stripIpcError(String(failure))),
    )
  }
  readAgain()
  const stop = orvanel.data.onChanged(({ tables }) => {
    if (tables.includes(table)) readAgain()
  })
  return () => {
    newest = -1
    stop()
  }
}
