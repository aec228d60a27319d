import { shareTag } from '#shared/records/tag-ids.ts'
import { useBoard } from './board-context.ts'

/** One chip for each tag group of a note or picture. */
export function TagChips({ tagIds }: { tagIds: string[] }) {
  const groups = useBoard().look.tags.filter(({ ids }) => shareTag(ids, tagIds))
  if (groups.length === 0) return null
  return (
    <div className="tags">
      {groups.map(({ key, name }) => (
        <span key={key} className="tag">
          {name}
        </span>
      ))}
    </div>
  )
}
