/** The system the app believes to run on: DESKTOP_OS is "macos" (unless set) or "windows". */
export const posedPlatform: 'darwin' | 'win32' = process.env.DESKTOP_OS === 'windows' ? 'win32' : 'darwin'
