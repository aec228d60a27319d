import { useBoardScene } from './board-context.ts'

/** The open item, edited inside the card it stands in. */
export const InPlaceEditor = () => useBoardScene().editor
