import { refusal } from '#shared/language/refusal.ts'
/** The system this app runs on; there are no others for it. */
export function currentOs(platform: NodeJS.Platform = process.platform): 'macos' | 'windows' {
  if (platform === 'darwin') return 'macos'
  if (platform === 'win32') return 'windows'
  throw refusal('unsupportedSystem')
}
