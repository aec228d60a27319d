import { firstPlainLine } from '#shared/body/plain-text.ts'
import { shareTag } from '#shared/records/tag-ids.ts'
import { BodyView } from '../body/BodyView.tsx'
import { useBoard, useBoardState } from './board-context.ts'
import { byId } from './by-id.ts'
import { InPlaceEditor } from './InPlaceEditor.tsx'

/** A note to read; a click opens it for writing. */
export function NoteCard({ id, editing }: { id: string; editing: boolean }) {
  const { model, look } = useBoard()
  const note = useBoardState(model, state => byId(state.items, id))
  if (!note) return null
  if (editing) return <InPlaceEditor />

  const { title, body, bodyDoc = null } = note
  const tags = look.tags.filter(({ ids }) => shareTag(ids, note.tagIds))
  const open = () => model.openCard(id)
  return (
    <>
      {tags.length > 0 && (
        <div className="tags">
          {tags.map(({ key, name }) => (
            <span key={key} className="tag">
              {name}
            </span>
          ))}
        </div>
      )}
      {title && (
        <h2>
          <button type="button" onClick={open}>
            {title}
          </button>
        </h2>
      )}
      {body && (
        // biome-ignore lint/a11y/useSemanticElements: a button may not hold the paragraphs and lists of a note
        <div
          className="note-text"
          role="button"
          tabIndex={0}
          aria-label={firstPlainLine({ body, bodyDoc }) ?? undefined}
          onClick={open}
          onKeyDown={press => {
            if (press.target !== press.currentTarget || (press.key !== 'Enter' && press.key !== ' ')) return
            press.preventDefault()
            open()
          }}
        >
          <BodyView body={body} bodyDoc={bodyDoc} />
        </div>
      )}
    </>
  )
}
