import { execFileSync } from 'node:child_process'

/** Builds the app before the first story, so that none runs against a stale build. */
export default function build(): void {
  execFileSync(process.execPath, ['build/bundle.ts'], { stdio: 'inherit' })
}
