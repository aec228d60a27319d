import { type FormEvent, useEffect, useRef, useState } from 'react'
import { uiLocale } from '#shared/language/locale.ts'
import { t } from '#shared/language/translate.ts'
import {
  type Beat,
  RHYTHM_PRESETS,
  type Rhythm,
  type RhythmInput,
  readRhythm,
  restoreRhythm,
} from '#shared/records/rhythm.ts'
import { summarize } from '#shared/rhythm/labels.ts'
import type { LeaveCheck } from '../drafts/leave.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { Icon } from '../ui/Icon.tsx'
import { Notice } from '../ui/Notice.tsx'
import { useLatest } from '../ui/use-latest.ts'
import { useRead } from '../ui/use-read.ts'
import { useRefocus } from '../ui/use-refocus.ts'
import { useWrite } from '../ui/use-write.ts'
import { displayRhythm } from '../view/rhythm.ts'
import { RhythmEditor } from './RhythmEditor.tsx'
import './rhythm.css'

interface RhythmSettingsProps {
  /** Opens with a new rhythm. */
  create?: boolean
  /** Registers the check that runs before the dialog leaves this section. Returns what unregisters it. */
  onLeaveReady: (check: LeaveCheck) => () => void
}

/** The edited rhythm: the stored version (null for a new one) and the draft. */
interface Editing {
  base: Rhythm | null
  draft: RhythmInput
  /** After a conflict, the version stored elsewhere, or null if the rhythm was deleted. */
  conflict?: Rhythm | null
}

/** The settings for rhythms: the list of built-in and own ones, and the editor. */
export function RhythmSettings({ create = false, onLeaveReady }: RhythmSettingsProps) {
  const { busy, error, write, idle, fail, clearError } = useWrite()
  const {
    value,
    error: readError,
    reload: readSets,
  } = useRead(() => orvanel.rhythm.list(), [], { tables: ['rhythms'] })
  const sets = value ?? []
  const shownError = error || readError
  const [editing, setEditing] = useState<Editing | null>(() =>
    create ? { base: null, draft: newRhythm() } : null,
  )
  const place = useRef<HTMLDivElement>(null)
  const refocus = useRefocus()
  const backToLibrary = () => refocus(() => place.current?.querySelector<HTMLElement>('.lib .add'))

  // The error is below the editor, which may be taller than the dialog.
  useEffect(() => {
    if (shownError) place.current?.querySelector('[role=alert]')?.scrollIntoView({ block: 'nearest' })
  }, [shownError])

  const unsaved = editing !== null && isUnsaved(editing)
  const clearDraft = useLocalDraft(
    t('drafts.rhythm'),
    unsaved ? { draft: editing.draft, seen: editing.base } : null,
  )

  const refuses = useLatest(unsaved)
  async function check() {
    const failure = await idle()
    if (!refuses.current) return null
    const reason = failure || t('rhythmSettings.saveTheRhythmOrCancelEditing')
    fail(reason)
    return reason
  }
  useLeaveCheck(check)
  useEffect(() => onLeaveReady(check))

  function edit(next: Editing | null) {
    clearError()
    setEditing(next)
    if (!next) backToLibrary()
  }

  function choose(base: Rhythm | null) {
    if (unsaved || busy) fail(t('rhythmSettings.saveTheRhythmOrCancelEditing'))
    else edit({ base, draft: base ? restoreRhythm(displayRhythm(base)) : newRhythm() })
  }

  const store = (operation: (editing: Editing) => ReturnType<typeof orvanel.rhythm.remove>) =>
    write(async () => {
      if (!editing || isPreset(editing.base)) return
      const answer = await operation(editing)
      if (!answer.ok) {
        setEditing({ ...editing, conflict: answer.current })
        throw new Error(t('rhythmSettings.thisRhythmChangedOnAnotherDeviceReviewTheCurrent'))
      }
      setEditing(null)
      backToLibrary()
      await clearDraft()
      await readSets()
    })

  function save(submit: FormEvent) {
    submit.preventDefault()
    if (editing?.conflict !== undefined) return
    store(({ base, draft }) => orvanel.rhythm.save(base?.id ?? null, readRhythm(draft), base))
  }

  return (
    <div ref={place} className="rhythm">
      <div className="lib">
        <h2>{t('common.rhythms')}</h2>
        {sets.map(set => {
          const shown = displayRhythm(set)
          return (
            <button
              type="button"
              key={set.id}
              className={editing?.base?.id === set.id ? 'is-on' : undefined}
              aria-current={editing?.base?.id === set.id}
              onClick={() => choose(set)}
            >
              <b>{shown.name}</b>
              <small>{summarize(shown, uiLocale())}</small>
            </button>
          )
        })}
        <button type="button" className="add" onClick={() => choose(null)}>
          <Icon name="plus" className="s16" />
          {t('rhythmSettings.newRhythm')}
        </button>
      </div>
      <div>
        {editing && (
          <RhythmEditor
            draft={editing.draft}
            preset={isPreset(editing.base)}
            saved={editing.base !== null && !isPreset(editing.base)}
            conflict={editing.conflict}
            busy={busy}
            onChange={draft => setEditing({ ...editing, draft })}
            onSubmit={save}
            onDuplicate={() =>
              edit({
                base: null,
                draft: { ...editing.draft, name: editing.draft.name + t('rhythmSettings.copy') },
              })
            }
            onDelete={() => store(({ base }) => orvanel.rhythm.remove(base!.id, base!))}
            onClose={() => edit(null)}
            onRebase={base => edit({ base, draft: editing.draft })}
          />
        )}
        {shownError && <Notice wrong>{shownError}</Notice>}
      </div>
    </div>
  )
}

const isPreset = (set: Rhythm | null): boolean => set?.id.startsWith('preset:') ?? false

/** A copy counts as unsaved, but a new rhythm doesn't until it is changed. */
function isUnsaved({ base, draft }: Editing): boolean {
  if (isPreset(base)) return false
  return JSON.stringify(draft) !== JSON.stringify(base ? restoreRhythm(base) : newRhythm())
}

function newRhythm(): RhythmInput {
  const lengths = [25, 5]
  const { beats } = displayRhythm(RHYTHM_PRESETS[1]!)
  return {
    name: '',
    beats: beats.map((beat, index): Beat => ({ ...beat, minutes: lengths[index]! })),
    repeat: true,
    advance: 'manual',
  }
}
