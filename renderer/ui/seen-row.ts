/**
 * The version of a row to send with a write, so that conflicts are detected: the one from which the edit started. After
 * a refusal the list shows the current one, so the next attempt sends that, and replaces it.
 */
export const seenRow = <Row extends { id: string }>(
  opened: Row,
  refused: boolean,
  listed: readonly Row[],
): Row => (refused && listed.find(({ id }) => id === opened.id)) || opened
