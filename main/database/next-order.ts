/** The place after all rows. Not their number, which is too low once one has been deleted. */
export const nextOrder = (rows: { sortOrder: number }[]): number =>
  Math.max(-1, ...rows.map(({ sortOrder }) => sortOrder)) + 1
