/** The system this app runs on; there are no others for it. */
export function currentOs(platform: NodeJS.Platform = process.platform): 'macos' | 'windows' {
  if (platform === 'darwin') return 'macos'
  if (platform === 'win32') return 'windows'
  throw new Error('오르바넬 데스크톱은 macOS와 Windows에서 실행할 수 있습니다')
}
