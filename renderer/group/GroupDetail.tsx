import { type ReactNode, useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Group } from '#shared/records/group.ts'
import type { Session } from '#shared/records/session.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import { useLocalDraft } from '../drafts/use-local-draft.ts'
import { useVisitScroll } from '../navigation/navigation.ts'
import { useLeaveCheck } from '../navigation/use-leave-check.ts'
import { SessionStrip } from '../session/SessionStrip.tsx'
import { Icon } from '../ui/Icon.tsx'
import { failureText } from '../ui/ipc-error.ts'
import { LineEditor } from '../ui/LineEditor.tsx'
import { Menu, MenuItem } from '../ui/Menu.tsx'
import { Notice } from '../ui/Notice.tsx'
import { rendered } from '../ui/rendered.ts'
import { useLatest } from '../ui/use-latest.ts'
import { useWrite } from '../ui/use-write.ts'
import './group.css'

export interface GroupDetailProps {
  group: Group
  groups: Group[]
  workspaces: WorkspaceView[]
  /** The running session, if it belongs to this group. */
  session: Session | null
  /** True if the group was deleted while its page is shown. */
  removed: boolean
  canStart: boolean
  /** If it fails, the page shows the error. */
  onStart: () => Promise<void>
  /** Replaces the start button while this group's session runs. */
  sessionControls?: ReactNode
  onChanged: () => Promise<unknown>
  onDeleted: () => void
  /** Opens a vesk of the group. */
  onSelect: (id: string) => void
}

/** A group's page: its vesks, and the start of a session that can switch between them. */
export function GroupDetail({
  group,
  groups,
  workspaces,
  session,
  removed,
  canStart,
  onStart,
  sessionControls,
  onChanged,
  onDeleted,
  onSelect,
}: GroupDetailProps) {
  const { busy, error, write, fail, clearError } = useWrite()
  const name = useGroupName({ group, removed, onChanged, fail, clearError })
  const body = useRef<HTMLDivElement>(null)
  useVisitScroll(body, `group:${group.id}`)

  const members = workspaces.filter(({ groupId }) => groupId === group.id)
  const others = workspaces.filter(({ groupId }) => groupId !== group.id)

  const recorded = session?.segments?.at(-1)?.workspaceId
  const act = (action: () => Promise<unknown>) =>
    write(async () => {
      await action()
      await onChanged()
    })
  const groupName = (id: string) =>
    groups.find(other => other.id === id)?.name ?? t('groupDetail.anotherGroup')

  const title = (
    <>
      {name.typed === null || removed ? (
        <h1 className="cut">{group.name}</h1>
      ) : (
        <LineEditor
          label={t('groupDetail.groupName')}
          autoFocus
          oldName={group.name}
          value={name.typed}
          onChange={name.type}
          onSubmit={name.save}
          onCancel={name.cancel}
          onLeave={name.save}
        />
      )}
      {!removed && (
        <button type="button" className="btn bare" onClick={name.open}>
          {t('common.rename')}
        </button>
      )}
    </>
  )

  return (
    // biome-ignore lint/a11y/useSemanticElements: a page of its own, not a part of a form
    <div className="group-page" role="group" aria-label={t('groupDetail.group', { name: group.name })}>
      {sessionControls ? (
        <SessionStrip>
          {title}
          <i className="vr" />
          {sessionControls}
        </SessionStrip>
      ) : (
        <header className="head">
          {title}
          <button
            type="button"
            className="btn main"
            disabled={!canStart || busy}
            onClick={() => act(onStart)}
          >
            {t('common.start')}
          </button>
        </header>
      )}
      <div ref={body} className="group" aria-busy={busy}>
        {!session && <p className="sum">{t('groupDetail.startASessionThenMoveBetweenTheVeskIn')}</p>}
        {removed && <Notice>{t('groupDetail.thisGroupWasRemovedTheActiveSessionAndPast')}</Notice>}
        <ul>
          {members.map(({ id, name }) => (
            <li key={id}>
              <button type="button" className="go" onClick={() => onSelect(id)}>
                <span className="cut">{name}</span>
                {id === recorded && <span className="live">{t('common.recording')}</span>}
                <Icon name="right" className="s14" />
              </button>
              <button
                type="button"
                className="btn bare"
                aria-label={t('groupDetail.removeFromGroup', { name })}
                disabled={busy || removed}
                onClick={() => act(() => orvanel.groups.assign(id, null))}
              >
                {t('groupDetail.remove')}
              </button>
            </li>
          ))}
        </ul>
        {members.length === 0 && !removed && (
          <p className="empty">{t('groupDetail.addVeskToWorkOnTogether')}</p>
        )}
        {!removed && (
          <div className="join">
            {t('groupDetail.addVesk')}
            {/* Not a native list: keys would choose in it while it is closed. */}
            <Menu
              className="pick"
              ariaLabel={`${t('groupDetail.addVeskToGroup')}: ${t('groupDetail.chooseAVesk')}`}
              label={t('groupDetail.chooseAVesk')}
              disabled={busy}
            >
              {close => (
                <>
                  {/* The first item does nothing, since a second press of Enter chooses it. */}
                  <MenuItem close={close} onSelect={() => {}}>
                    {t('groupDetail.chooseAVesk')}
                  </MenuItem>
                  {others.map(({ id, name, groupId }) => (
                    <MenuItem
                      key={id}
                      close={close}
                      onSelect={() => act(() => orvanel.groups.assign(id, group.id))}
                    >
                      {name + (groupId ? t('groupDetail.moveFrom', { name: groupName(groupId) }) : '')}
                    </MenuItem>
                  ))}
                </>
              )}
            </Menu>
          </div>
        )}
        {session && members.length > 0 && (
          <p className="sum">{t('groupDetail.changeTheVeskBeingRecordedFromTheTimer')}</p>
        )}
        {error && <Notice wrong>{error}</Notice>}
      </div>
      {!removed && (
        <button
          type="button"
          className="btn bare ungroup"
          disabled={busy}
          onClick={() =>
            act(async () => {
              await orvanel.groups.delete(group.id)
              onDeleted()
            })
          }
        >
          {t('groupDetail.removeGroupKeepVesk')}
        </button>
      )}
    </div>
  )
}

type GroupNameDeps = Pick<GroupDetailProps, 'group' | 'removed' | 'onChanged'> & {
  fail: (error: string) => void
  clearError: () => void
}

/**
 * The state of the field for the group's name. Leaving the page saves the name, and is refused if that fails. If the
 * group was deleted elsewhere, the typed name stays as a draft.
 */
function useGroupName({ group, removed, onChanged, fail, clearError }: GroupNameDeps) {
  const [typed, type] = useState<string | null>(null)
  const saving = useRef<Promise<boolean>>(null)
  const unsaved = typed !== null && typed !== group.name
  useLocalDraft(t('drafts.group'), unsaved ? { groupId: group.id, name: typed, seen: group.name } : null)

  async function store(name: string): Promise<boolean> {
    try {
      await orvanel.groups.rename(group.id, name)
      clearError()
      // The field closes after the reload, so that the old name isn't shown or edited again. It keeps text typed since.
      await onChanged().finally(() => type(now => (now === name ? null : now)))
      return true
    } catch (failure) {
      const left = await orvanel.groups.list().catch(() => [group])
      if (!left.some(({ id }) => id === group.id)) return true
      fail(failureText(failure))
      return false
    }
  }

  async function save(): Promise<boolean> {
    if (saving.current) {
      if (!(await saved())) return false
      return latest.current.save()
    }
    if (typed === null || removed) return true
    saving.current = store(typed)
    const stored = await saving.current
    saving.current = null
    return stored
  }

  /** Waits for the save in progress. Returns false if it fails. */
  async function saved(): Promise<boolean> {
    const stored = await saving.current
    await rendered()
    return stored !== false
  }

  const latest = useLatest({ save, unsaved: unsaved && !removed })
  async function check(): Promise<string | null> {
    await saved()
    return latest.current.unsaved ? t('groupDetail.saveOrCancelTheGroupName') : null
  }
  useLeaveCheck(check, { place: 'page', flush: save })

  function cancel() {
    type(null)
    clearError()
  }
  const open = () => type(now => now ?? group.name)
  return { typed, type, open, save, cancel }
}
