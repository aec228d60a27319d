import { execFileSync } from 'node:child_process'
import { findChromium } from '#local/desktop/chromium.ts'

/** Builds the app before the first story, so that none runs against a stale build. */
export default function build(): void {
  if (!findChromium()) {
    // A thrown error would be printed with its stack.
    console.error('The tests need Chrome, Edge or Chromium: install one, or put its path into CHROMIUM.')
    process.exit(1)
  }
  execFileSync(process.execPath, ['build/bundle.ts'], { stdio: 'inherit' })
}
