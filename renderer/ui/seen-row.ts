/**
 * The row that a write gives as seen: the one that the edit began with. After a refusal the list shows the row as it is
 * now, so the next attempt gives that one and replaces it.
 */
export const seenRow = <Row extends { id: string }>(
  opened: Row,
  refused: boolean,
  listed: readonly Row[],
): Row => (refused && listed.find(({ id }) => id === opened.id)) || opened
