import { useId } from 'react'
import { t } from '#shared/language/translate.ts'
import type { OpenResult, ResourceView, WorkspaceView } from '#shared/records/workspace.ts'
import { LineEditor } from '../ui/LineEditor.tsx'
import { useRefocus } from '../ui/use-refocus.ts'
import { RemoveButton } from './RemoveButton.tsx'
import { argsHere, profileArg, type ResourceInputs } from './resource-inputs.ts'
import type { Guarded } from './use-error-line.ts'
import type { WorkspaceDetailProps } from './WorkspaceDetail.tsx'

interface ResourceSettingsProps
  extends Pick<
    WorkspaceDetailProps,
    'onAddResource' | 'onRemoveResource' | 'onSetResourceOpenOnStart' | 'onBindResource' | 'onResourceOpened'
  > {
  workspace: WorkspaceView
  inputs: ResourceInputs
  guarded: Guarded
}

/** A vesk's resources: those opened when a session starts (the wall), and those opened by hand (the shelf). */
export function ResourceSettings({
  workspace,
  inputs,
  guarded,
  onAddResource,
  onRemoveResource,
  onSetResourceOpenOnStart,
  onBindResource,
  onResourceOpened,
}: ResourceSettingsProps) {
  const { resources } = workspace
  const { url } = inputs
  const onMac = orvanel.platform === 'macos'
  const place = useId()
  const refocus = useRefocus()
  /** Focuses the row's button again. Editing arguments, or moving to the other list, remounts the row. */
  const backTo = (id: string, key: 'args' | 'move') =>
    refocus(() => document.getElementById(place + key + id))

  const open = ({ id }: ResourceView) =>
    guarded(async () => {
      const result = await orvanel.workspaces.openResource(workspace.id, id)
      onResourceOpened([result])
      refuseFailures([result])
    })
  const openAll = () =>
    guarded(async () => {
      const results = await orvanel.workspaces.openAll(workspace.id)
      onResourceOpened(results)
      refuseFailures(results)
    })
  const add = (pick: () => ReturnType<typeof orvanel.workspaces.pickApp>) =>
    guarded(async () => {
      const picked = await pick()
      if (picked) await onAddResource(picked)
    })
  const connect = ({ id, kind }: ResourceView) =>
    guarded(async () => {
      const picked = await (kind === 'app' ? orvanel.workspaces.pickApp() : orvanel.workspaces.pickFile())
      if (picked) await onBindResource(id, picked.target)
    })

  const move = async ({ id, openOnStart }: ResourceView) => {
    await guarded(() => onSetResourceOpenOnStart(id, !openOnStart))
    backTo(id, 'move')
  }

  const row = (resource: ResourceView) => {
    const { id, kind, target, label, localTarget, boundHere, openOnStart } = resource
    if (inputs.args?.id === id)
      return <ArgumentsRow key={id} inputs={inputs} onDone={() => backTo(id, 'args')} />
    const args = argsHere(resource)
    return (
      <li key={id} className={boundHere ? undefined : 'is-away'} title={target}>
        <span className="kind">{t(`resourceKind.${kind}`)}</span>
        <div className="grow">
          <button
            type="button"
            className="cut"
            // Pages of one site have the same label.
            title={kind === 'url' ? target : t('workspaceDetail.clickToOpen')}
            onClick={() => open(resource)}
          >
            {label}
          </button>
          {args && <small className="cut">{args}</small>}
          {localTarget && <small title={localTarget}>{t('workspaceDetail.connectedOnThisDevice')}</small>}
          {!boundHere && <small>{t('workspaceDetail.connectOnThisDevice')}</small>}
        </div>
        <span className="acts">
          {boundHere ? (
            <>
              {kind === 'app' && (
                <button type="button" id={`${place}args${id}`} onClick={() => inputs.editArgs(resource)}>
                  {t('common.arguments')}
                </button>
              )}
              {localTarget && (
                <button type="button" onClick={() => guarded(() => onBindResource(id, null))}>
                  {t('common.disconnect')}
                </button>
              )}
              <button type="button" id={`${place}move${id}`} onClick={() => move(resource)}>
                {t(openOnStart ? 'workspaceDetail.moveToShelf' : 'workspaceDetail.openOnStart')}
              </button>
            </>
          ) : (
            <button type="button" className="link" onClick={() => connect(resource)}>
              {t('workspaceDetail.connect')}
            </button>
          )}
          <RemoveButton
            label={t('workspaceDetail.remove')}
            onClick={() => guarded(() => onRemoveResource(id))}
          />
        </span>
      </li>
    )
  }

  const wall = resources.filter(({ openOnStart }) => openOnStart)
  const shelf = resources.filter(({ openOnStart }) => !openOnStart)
  return (
    <>
      <h3>{t('workspaceDetail.openWhenStarting')}</h3>
      {resources.length === 0 && (
        <p className="sum">{t('workspaceDetail.addAppsFilesOrURLsToOpenWhenYou')}</p>
      )}
      <ul className="rows">{wall.map(row)}</ul>
      {shelf.length > 0 && (
        <>
          <h3 className="minor">{t('workspaceDetail.shelf')}</h3>
          <ul className="rows">{shelf.map(row)}</ul>
        </>
      )}
      <div className="adds">
        {resources.length > 0 && (
          <button type="button" className="btn" onClick={openAll}>
            {t('workspaceDetail.openAll')}
          </button>
        )}
        <span className="grow" />
        <button type="button" className="btn bare" onClick={() => add(orvanel.workspaces.pickApp)}>
          {t('workspaceDetail.app')}
        </button>
        <button type="button" className="btn bare" onClick={() => add(() => orvanel.workspaces.pickFile())}>
          {t(onMac ? 'workspaceDetail.fileOrFolder' : 'workspaceDetail.file')}
        </button>
        {!onMac && (
          <button
            type="button"
            className="btn bare"
            onClick={() => add(() => orvanel.workspaces.pickFile(true))}
          >
            {t('workspaceDetail.folder')}
          </button>
        )}
        {url.text === null ? (
          <button type="button" className="btn bare" onClick={url.open}>
            + URL
          </button>
        ) : (
          <LineEditor
            label={t('workspaceDetail.uRLToAdd')}
            placeholder="https://"
            autoFocus
            value={url.text}
            onChange={url.type}
            onSubmit={url.enter}
            onCancel={url.cancel}
            onLeave={url.finish}
            // The next button deletes the vesk. Tab leads there only from an address that was refused.
            onTab={inputs.urlRefusal === null ? url.finish : undefined}
          />
        )}
      </div>
    </>
  )
}

function ArgumentsRow({ inputs, onDone }: { inputs: ResourceInputs; onDone: () => void }) {
  const { args, setArgs, submitArgs, cancelArgs, profiles } = inputs
  if (!args) return null
  const submit = () => submitArgs().then(onDone)
  return (
    <li className="is-open">
      <span className="kind">{t('resourceKind.app')}</span>
      <div className="grow">
        <LineEditor
          label={t('workspaceDetail.appLaunchArguments')}
          placeholder={profileArg('Profile 1')}
          autoFocus
          value={args.text}
          onChange={text => setArgs({ ...args, text })}
          onSubmit={submit}
          onCancel={() => cancelArgs().then(onDone)}
          onLeave={submitArgs}
          // The next button opens programs.
          onTab={submit}
        />
        {profiles.length > 0 && (
          <span className="profiles">
            {profiles.map(({ dir, name }) => (
              <button
                type="button"
                key={dir}
                className="btn"
                // Keep the focus in the field, since leaving it would store its current text.
                onPointerDown={press => press.preventDefault()}
                onMouseDown={press => press.preventDefault()}
                onClick={() => setArgs({ ...args, text: profileArg(dir) })}
              >
                {name}
              </button>
            ))}
          </span>
        )}
      </div>
    </li>
  )
}

function refuseFailures(results: OpenResult[]): void {
  const failed = results.filter(({ ok }) => !ok)
  if (failed.length > 1) throw new Error(t('workspaceDetail.couldNotOpenResources', { count: failed.length }))
  if (failed[0]) throw new Error(failed[0].error ?? t('workspaceDetail.couldNotOpenTheResource'))
}
