/** Item rows of the lists carry this type when they are dragged. */
export const ROW_DRAG = 'application/x-orvanel-row'
