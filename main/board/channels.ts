import { calls } from '#main/ipc/channel.ts'
import type { BoardStore } from './board-store.ts'
import type { VeskCardService } from './vesk-card-service.ts'

export interface BoardChannelDeps {
  veskCards: VeskCardService
  board: BoardStore
}

export const boardChannels = ({ veskCards, board }: BoardChannelDeps) => ({
  veskCards: {
    list: calls(veskCards, 'list', { foreground: true }),
    move: calls(veskCards, 'move', { changes: ['vesk_cards'], foreground: true }),
    attachView: calls(veskCards, 'attachView', { changes: ['vesk_cards'], foreground: true }),
    detach: calls(veskCards, 'detach', { changes: ['vesk_cards'], foreground: true }),
    createNote: calls(veskCards, 'createNote', {
      changes: ['items', 'vesk_cards'],
      foreground: true,
      whileLeaving: true,
    }),
  },
  board: {
    appearance: calls(board, 'appearance'),
    saveAppearance: calls(board, 'saveAppearance', { foreground: true, whileLeaving: true }),
    pickBackground: calls(board, 'pickBackground', { foreground: true }),
    load: calls(board, 'load'),
    preview: calls(board, 'preview'),
  },
})
