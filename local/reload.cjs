// Loaded before the app by `npm run dev`: reloads the windows once their bundle has been built again.
process.on('message', async message => {
  if (message !== 'reload') return
  const { BrowserWindow } = await import('electron')
  for (const window of BrowserWindow.getAllWindows()) window.reload()
})
process.channel?.unref()
