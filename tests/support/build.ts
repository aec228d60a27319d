import { execFileSync } from 'node:child_process'

/** Stories run the built app: it is built before the first of them, so that none tells of yesterday's. */
export default function build(): void {
  execFileSync(process.execPath, ['build/bundle.ts'], { stdio: 'inherit' })
}
