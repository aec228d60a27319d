import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'

await app.whenReady()
const main = new BrowserWindow({
  width: 1280,
  height: 800,
  webPreferences: { preload: join(import.meta.dirname, '../preload/preload.cjs') },
})
await main.loadFile(join(import.meta.dirname, '../renderer/index.html'))
