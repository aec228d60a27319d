// Temporary folders that the test runner removes. Separate from temp-folder.ts, which benches use without the runner.
import { afterAll, onTestFinished } from 'vitest'
import { tempFolder } from './temp-folder.ts'

/** For a test or its `beforeEach`: removed after the test's own clean-up. */
export function folderForTest(): string {
  const { path, remove } = tempFolder()
  onTestFinished(remove)
  return path
}

/** For the top of a test file: removed after the `afterAll` hooks that follow it. */
export function folderForFile(): string {
  const { path, remove } = tempFolder()
  afterAll(remove)
  return path
}
