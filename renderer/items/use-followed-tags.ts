import { useEffect, useRef } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Tag } from '#shared/records/tag.ts'
import { reconciledTagKey } from '../tags/follow-tag.ts'
import type { NoteViewConfig } from '../view/note-view.ts'
import type { TaskViewConfig } from '../view/task-view.ts'
import type { ItemsModel } from './items-model.ts'

/** Updates the tag filters when their tag is renamed. When it is deleted, removes them with a notice. */
export function useFollowedTags(
  model: ItemsModel,
  view: TaskViewConfig,
  noteView: NoteViewConfig,
  tags: readonly Tag[],
  ready: boolean,
): void {
  const known = useRef<readonly Tag[]>([])
  useEffect(() => {
    if (!ready) return
    const before = known.current
    known.current = tags
    const follow = (key: string | undefined, apply: (tag?: string) => void) => {
      const next = reconciledTagKey(key, before, tags)
      if (next === key) return
      apply(next)
      if (!next) model.set({ notice: t('tags.filterRemoved') })
    }
    follow(view.tag, tag => model.applyTaskView({ ...view, tag }))
    follow(noteView.tag, tag => model.applyNoteView({ ...noteView, tag }))
  }, [model, view, noteView, tags, ready])
}
