/** The data type that marks a dragged row of an item list. */
export const ROW_DRAG = 'application/x-orvanel-row'
