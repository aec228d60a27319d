import { app, type Session, session } from 'electron'

/** Pages may announce the beats of a rhythm. Camera, microphone, location and all else stay shut, which Electron opens by default. */
export function restrictPermissions(): void {
  restrict(session.defaultSession)
  app.on('session-created', restrict)
}

function restrict(session: Session): void {
  session.setPermissionRequestHandler((_page, permission, answer) => answer(permission === 'notifications'))
  session.setPermissionCheckHandler((_page, permission) => permission === 'notifications')
}
