import { type RefObject, useCallback, useRef, useState } from 'react'
import { NOTE_TASK_CHANGED, revisionOfNote } from '#shared/ai/note-tasks.ts'
import { copyRange } from '#shared/body/copy-range.ts'
import { refusal } from '#shared/language/refusal.ts'
import { t } from '#shared/language/translate.ts'
import type { NoteTaskOffer } from '#shared/records/ai.ts'
import type { Item } from '#shared/records/item.ts'
import type { BodyEditorHandle } from '../body/BodyEditor.tsx'
import type { SelectedPassage } from '../body/content.ts'
import { NoteTasksPanel } from '../note-tasks/NoteTasksPanel.tsx'
import { useRefocus } from '../ui/use-refocus.ts'
import { useSlice } from '../ui/use-slice.ts'
import { useWrite } from '../ui/use-write.ts'
import { isEmptyBody, itemText, sameText } from './item-text.ts'
import type { OpenItem, OpenItemHost, OpenItemState } from './open-item.ts'

/** Returns why the open panel can't be left; undefined while no panel is open. */
export type ExtractionGuard = RefObject<OpenItemHost['extraction']>

interface ExtractTasksProps {
  detail: OpenItem
  editor: RefObject<BodyEditorHandle | null>
  guard: ExtractionGuard
  onOpenItem: (id: string) => Promise<void>
}

/** The button and the panel that extract tasks from a note. An open panel stays if the note is deleted or converted. */
export function ExtractTasks({ detail, editor, guard, onOpenItem }: ExtractTasksProps) {
  const state = useSlice(detail.state, ['item', 'draft', 'sourceMissing'])
  const { busy, write } = useWrite()
  const [open, setOpen] = useState<{ context: NoteTaskOffer; seen: Item } | null>(null)
  const [added, setAdded] = useState(0)
  const button = useRef<HTMLButtonElement>(null)
  const refocus = useRefocus()

  async function beginExtraction() {
    const selection = editor.current?.selectionInCopy() ?? null
    if ((await detail.settle()) !== 'saved') return
    const seen = detail.state.get().item
    if (!seen) return
    detail.clearError()
    setAdded(0)
    const context = await prepare(seen, selection)
    // No button: meanwhile the detail has closed, or the note has become a task.
    if (button.current) setOpen({ context, seen })
    else await orvanel.noteTasks.release(context.id)
  }

  function close() {
    setOpen(null)
    detail.clearError()
    refocus(() => button.current)
  }

  const onGuard = useCallback(
    (check: () => string | null) => {
      guard.current = check
      return () => {
        guard.current = undefined
        // The open panel was the only reason to still show a deleted note.
        if (detail.state.get().sourceMissing) detail.reload()
      }
    },
    [detail, guard],
  )

  if (open) {
    return (
      <div className="extract">
        <NoteTasksPanel
          key={open.context.id}
          context={open.context}
          stale={hasChanged(open.seen, state)}
          onGuard={onGuard}
          onClose={close}
          onApplied={count => {
            close()
            setAdded(count)
            detail.host.onChanged()
          }}
          onOpenItem={onOpenItem}
        />
      </div>
    )
  }
  if (state.item?.kind !== 'note') return null

  const empty = isEmptyBody(state.draft?.body ?? '')
  return (
    <div className="extract">
      <button
        type="button"
        ref={button}
        className="btn"
        disabled={busy || state.sourceMissing || empty}
        onClick={() => write(() => beginExtraction().catch(failure => detail.fail(failure)))}
      >
        {t(busy ? 'common.loading' : 'common.extractTasks')}
      </button>
      {empty && <p className="sum">{t('itemDetail.writeOrPasteANoteToTurnSelectedPassages')}</p>}
      {added > 0 && (
        <p className="sum" role="status">
          {t('itemDetail.tasksAddedFindThemOnTheTasksPage', { extracted: added })}
        </p>
      )}
    </div>
  )
}

/** Gets an offer for the note or its selected passage. Refused if the stored note differs from the displayed one. */
async function prepare(seen: Item, selection: SelectedPassage | null): Promise<NoteTaskOffer> {
  const range = selection && copyRange(selection.copy, seen.body ?? '', selection)
  if (selection && !range) throw refusal(NOTE_TASK_CHANGED)
  const context = await orvanel.noteTasks.prepare(seen.id, range && { start: range.start, end: range.end })
  if (context.revision === revisionOfNote(seen)) return context
  await orvanel.noteTasks.release(context.id)
  throw refusal(NOTE_TASK_CHANGED)
}

/** Whether the stored note or the typed text has changed since the offer was made. */
function hasChanged(seen: Item, state: Pick<OpenItemState, 'item' | 'draft' | 'sourceMissing'>): boolean {
  const { item, draft, sourceMissing } = state
  if (sourceMissing || !item || !draft) return true
  const fields = ['kind', 'workspaceId', 'title', 'body'] as const
  return fields.some(field => item[field] !== seen[field]) || !sameText(draft, itemText(seen))
}
