import { type CSSProperties, type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { t } from '#shared/language/translate.ts'
import type { RoomAppearance } from '#shared/records/room-appearance.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import type { Flush } from '../navigation/checks.ts'
import { useVisitState } from '../navigation/navigation.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { Notice } from '../ui/Notice.tsx'
import { BackgroundPicker } from './BackgroundPicker.tsx'
import { COLOURS, colourOf, PLACES, pictureOf, viewStyle } from './backgrounds.ts'
import { type KnownRoom, RoomModel, type RoomState, unsavedLook } from './room-model.ts'
import './room.css'

/** What a vesk's page and its board use of the room around them. */
export interface RoomHandle {
  settings: RoomAppearance
  change: (patch: Partial<RoomAppearance>) => Promise<void>
  /** Waits for writes in progress. Returns whether the appearance is stored. */
  flush: () => Promise<boolean>
  backgroundButton: ReactNode
}

export interface VeskRoomProps {
  workspaceId: string
  /** True if the vesk was deleted while its room is shown. */
  removed: boolean
  canLeaveItem: Flush
  children: (room: RoomHandle) => ReactNode
}

/** The last state of each room, so that it can be rendered before its first read. */
const known = new Map<string, KnownRoom>()

/** A vesk's room: the background with the page on it. Give it the vesk's id as its `key`. */
export function VeskRoom({ workspaceId, removed, canLeaveItem, children }: VeskRoomProps) {
  const [model] = useState(() => new RoomModel(orvanel, workspaceId, known.get(workspaceId)))
  const state = useSyncExternalStore(model.subscribe, model.get)
  const [visit, setVisit] = useVisitState<Partial<Pick<RoomAppearance, 'detail'>>>(`room:${workspaceId}`, {})
  const [pickerOpen, setPickerOpen] = useState(false)
  const { saved, settings: shown, error } = state

  model.host = { removed, canLeaveItem, rememberDetail: detail => setVisit({ detail }) }

  useEffect(() => {
    model.load()
    const flush = () => void model.flush()
    const onVisibility = () => document.hidden && flush()
    document.addEventListener('visibilitychange', onVisibility)
    window.addEventListener('beforeunload', flush)
    return () => {
      const { saved, image } = model.get()
      known.set(workspaceId, { saved, image })
      document.removeEventListener('visibilitychange', onVisibility)
      window.removeEventListener('beforeunload', flush)
    }
  }, [model, workspaceId])
  useLeaveCheck(async () =>
    (await model.flush()) ? null : t('veskRoom.couldNotSaveThisVeskSBackgroundAndView'),
  )
  useEffect(() => {
    if (saved && !visit.detail) setVisit({ detail: saved.detail })
  })

  const unsaved = unsavedLook(state)
  useLocalDraft(t('drafts.appearance'), unsaved && { workspaceId, ...unsaved })

  const disabled = saved === null || removed
  const detail = visit.detail ?? shown.detail
  const handle = useMemo<RoomHandle>(
    () => ({
      settings: { ...shown, detail, tasks: 'lists' },
      change: model.change,
      flush: model.flush,
      backgroundButton: (
        <button
          type="button"
          className="btn"
          disabled={disabled}
          onClick={({ currentTarget }) => {
            // Close the menu around the button first, so that the picker later returns the focus to the menu's button.
            currentTarget.closest<HTMLElement>(':popover-open')?.hidePopover()
            setPickerOpen(true)
          }}
        >
          {t('veskRoom.changeBackground')}
        </button>
      ),
    }),
    [model, shown, detail, disabled],
  )

  const { mode, style, own } = lookOf(state)
  return (
    <div className={`room is-${mode}`} style={style}>
      {mode === 'picture' && (
        <div className="room-picture">{own && <img src={own} alt="" draggable={false} />}</div>
      )}
      {children(handle)}
      {error && (
        <Notice wrong className="room-error">
          {error}
          {saved && (
            <button type="button" className="link" onClick={model.flush}>
              {t('common.saveAgain')}
            </button>
          )}
          {unsavedLook(state) && (
            <button type="button" className="link" onClick={model.discard}>
              {t('common.cancel')}
            </button>
          )}
        </Notice>
      )}
      <BackgroundPicker
        model={model}
        state={state}
        workspaceId={workspaceId}
        removed={removed}
        open={pickerOpen}
        onClose={() => setPickerOpen(false)}
      />
    </div>
  )
}

/** The room's style: paper, one colour, or a picture. */
function lookOf({ settings: { background, shade }, image, saved, error }: RoomState) {
  const colour = COLOURS.find(({ id }) => id === background)
  if (colour?.id === 'plain') return { mode: 'paper' }
  if (colour) return { mode: 'colour', style: { background: colourOf(colour) } }
  // Show no picture before the settings are read, since the default one would only flash up.
  if (!saved && !error) return { mode: 'colour' }
  const place = PLACES.find(({ id }) => id === background)
  const style = { '--room-shade': shade / 100, ...(place && viewStyle(pictureOf(place))) } as CSSProperties
  return { mode: 'picture', style, own: place ? null : image }
}
