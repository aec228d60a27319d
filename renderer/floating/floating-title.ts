import { t } from '#shared/language/translate.ts'
import type { FloatingTarget } from '#shared/records/floating.ts'
import { recordingLabel } from '#shared/records/session.ts'
import type { WorkspaceView } from '#shared/records/workspace.ts'
import type { Content } from './use-floating-content.ts'

/** The title of a floating window. */
export function floatingTitle(
  target: FloatingTarget,
  { item, session, workspaces, loaded }: Content,
): string {
  if (target.kind === 'timer') {
    if (session) return recordingLabel(session)
    return loaded ? t('floatingApp.sessionEnded') : t('floatingApp.timer')
  }
  if (target.kind === 'image') return pictureOf(target, workspaces)?.label || t('floatingApp.image')
  return item?.title || t(item?.kind === 'note' ? 'common.untitledNote' : 'common.item')
}

export const pictureOf = (target: Extract<FloatingTarget, { kind: 'image' }>, workspaces: WorkspaceView[]) =>
  workspaces.find(({ id }) => id === target.workspaceId)?.resources.find(({ id }) => id === target.resourceId)
