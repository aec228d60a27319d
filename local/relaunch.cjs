// Loaded into Electron before the app, which would otherwise start itself anew outside `npm start`: without the local
// cloud, which ends with this terminal's process.
const { app } = require('electron')

if (process.send) {
  app.relaunch = () => {
    process.send('relaunch')
  }
}
