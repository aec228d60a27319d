import { app, type Session, session } from 'electron'

/**
 * Allows pages only notifications, for the beats of a rhythm. Electron would also allow camera, microphone,
 * location and others.
 */
export function restrictPermissions(): void {
  restrict(session.defaultSession)
  app.on('session-created', restrict)
}

function restrict(session: Session): void {
  session.setPermissionRequestHandler((_page, permission, answer) => answer(permission === 'notifications'))
  session.setPermissionCheckHandler((_page, permission) => permission === 'notifications')
}
