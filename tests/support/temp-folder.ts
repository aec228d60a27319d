import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** An empty folder that is removed at the end of the block: `using folder = tempFolder()`. */
export function tempFolder() {
  const path = mkdtempSync(join(tmpdir(), 'orvanel-test-'))
  // Chromium may still be writing to it shortly after its app has ended.
  const remove = () => rmSync(path, { recursive: true, force: true, maxRetries: 20 })
  return { path, remove, [Symbol.dispose]: remove }
}
