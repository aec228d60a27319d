import { refusal } from '#shared/language/refusal.ts'
/** The system this app runs on; it supports no others. */
export function currentOs(platform: NodeJS.Platform = process.platform): 'macos' | 'windows' {
  if (platform === 'darwin') return 'macos'
  if (platform === 'win32') return 'windows'
  throw refusal('unsupportedSystem')
}
