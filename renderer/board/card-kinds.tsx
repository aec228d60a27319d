import type { ReactNode } from 'react'
import { t } from '#shared/language/translate.ts'
import type { VeskCard, VeskCardKind } from '#shared/records/vesk-card.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { noteLabel } from '../view/notes.ts'
import type { BoardModel, BoardState } from './board-model.ts'
import { byId } from './by-id.ts'
import { NoteCard } from './NoteCard.tsx'
import { CloudPictureCard, FilePictureCard } from './pictures/PictureCards.tsx'
import type { PictureActions } from './pictures/picture-context.ts'
import { TaskList, type TaskListProps } from './TaskList.tsx'
import { NoteViewCard, TaskViewCard } from './ViewCards.tsx'

type Entry = [label: string, onSelect: () => unknown, className?: 'late']

interface CardKind {
  content(props: TaskListProps): ReactNode
  /** The card's name in labels. */
  label(refId: string | null, state: BoardState, workspace: WorkspaceView): string | undefined
  /** The menu entries of this kind alone. */
  menu?(card: VeskCard, state: BoardState, model: BoardModel, pictures: PictureActions): Entry[]
  /** The card's tags. A tag filter hides no card of a kind without this. */
  tagIds?(refId: string | null, state: BoardState): string[] | undefined
}

const detachView: CardKind['menu'] = (card, _, model) => [
  [t('veskBoard.detachView'), () => model.detach(card)],
]

/** What each kind of card shows, and what its menu offers. */
export const CARD_KINDS: Record<VeskCardKind, CardKind> = {
  tasks: {
    content: props => <TaskList {...props} />,
    label: () => t('veskBoard.tasks'),
  },
  section: {
    content: props => <TaskList {...props} />,
    label: (id, { sections }) => byId(sections, id)?.name,
    menu(card, { sections }, model) {
      const section = byId(sections, card.refId)!
      return [
        [t('common.rename'), () => model.rename.start(section)],
        [t('veskBoard.removeSection'), () => model.askToDeleteSection(section), 'late'],
      ]
    },
  },
  note: {
    content: ({ card, editing }) => <NoteCard id={card.refId!} editing={editing} />,
    label(id, { items }) {
      const note = byId(items, id)
      return note && noteLabel(note)
    },
    menu: ({ refId }, _, model) => [[t('veskBoard.moveToTrash'), () => model.binNote(refId!), 'late']],
    tagIds: (id, { items }) => byId(items, id)?.tagIds,
  },
  file: {
    content: ({ card }) => <FilePictureCard id={card.refId!} />,
    label: (id, _, { resources }) => byId(resources, id)?.label,
    menu: (card, _, model) => [[t('veskBoard.detachImage'), () => model.detach(card)]],
    tagIds: () => [],
  },
  image: {
    content: ({ card }) => <CloudPictureCard id={card.refId!} />,
    label: (id, { images }) => byId(images, id)?.name,
    menu: ({ refId }, _, __, pictures) => [
      [t('veskBoard.preview'), () => pictures.openPreview(refId!)],
      [t('images.saveOriginal'), () => pictures.saveImage(refId!)],
      [t('veskBoard.moveToTrash'), () => pictures.binImage(refId!), 'late'],
    ],
    tagIds: (id, { images }) => byId(images, id)?.tagIds,
  },
  task_view: {
    content: ({ card }) => <TaskViewCard id={card.refId!} />,
    label: (id, { taskViews }) => byId(taskViews, id)?.name,
    menu: detachView,
  },
  note_view: {
    content: ({ card }) => <NoteViewCard id={card.refId!} />,
    label: (id, { noteViews }) => byId(noteViews, id)?.name,
    menu: detachView,
  },
}
