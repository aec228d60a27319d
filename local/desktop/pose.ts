/** The operating system that the app is told it runs on: DESKTOP_OS is "macos" (the default) or "windows". */
export const posedPlatform: 'darwin' | 'win32' = process.env.DESKTOP_OS === 'windows' ? 'win32' : 'darwin'

/**
 * The app's code as it runs on that system. Only the app's bundle is changed: native packages still load
 * their binaries for the real machine.
 */
export const posed = (code: string): string =>
  code.replaceAll('process.platform', JSON.stringify(posedPlatform))
