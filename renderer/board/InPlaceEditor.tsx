import { useBoardScene } from './board-context.ts'

/** The editor of the open item, inside the item's card. */
export const InPlaceEditor = () => useBoardScene().editor
