import type { Tag } from '#shared/records/tag.ts'
import { tagsFor } from '../view/vocabulary.ts'

/** The names of the tags that an item or a picture carries. */
export const TagChips = ({ tagIds, tags }: { tagIds: string[]; tags: readonly Tag[] }) =>
  tagsFor({ tagIds }, tags).map(({ key, name }) => (
    <span key={key} className="tag">
      {name}
    </span>
  ))
