/** The system the app believes to run on: DESKTOP_OS is "macos" (unless set) or "windows". */
export const posedPlatform: 'darwin' | 'win32' = process.env.DESKTOP_OS === 'windows' ? 'win32' : 'darwin'

/**
 * Code of the app as it runs on that system. Only the app's bundle is changed: native packages still load their
 * binaries for the machine they are on.
 */
export const posed = (code: string): string =>
  code.replaceAll('process.platform', JSON.stringify(posedPlatform))
