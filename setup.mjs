// Runs on whatever Node the machine has, before anything is installed: plain JavaScript, no imports of ours.
import { execSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'

const read = file => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

const lock = read('package-lock.json')
if (read('node_modules/.installed') !== lock) {
  // The database driver ships its binaries, and its install script would compile it all the same: only `node` runs one.
  execSync(
    'npm ci --ignore-scripts --no-audit --no-fund --loglevel=error && npm rebuild node --loglevel=error',
    { stdio: 'inherit' },
  )
  writeFileSync('node_modules/.installed', lock)
}
