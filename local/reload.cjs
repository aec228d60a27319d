// Loaded before the app by `npm run dev`: reloads the windows after their bundle has been rebuilt.
process.on('message', async message => {
  if (message !== 'reload') return
  const { BrowserWindow } = await import('electron')
  for (const window of BrowserWindow.getAllWindows()) window.reload()
})
process.channel?.unref()
