// The smallest possible app, one window with one line: the floor for a launch.
import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'

app.setPath('userData', process.env.ORVANEL_USER_DATA ?? '')
app.requestSingleInstanceLock()
await app.whenReady()
await new BrowserWindow().loadFile(join(import.meta.dirname, 'index.html'))
