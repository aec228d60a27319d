// Sets up what is missing, once. Runs on whatever Node the machine has, before anything is installed: plain
// JavaScript, no imports of ours.
import { execFileSync, execSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const run = command => execSync(command, { stdio: 'inherit' })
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
  run('npm ci --ignore-scripts --no-audit --no-fund --loglevel=error && npm rebuild node --loglevel=error')
  writeFileSync('node_modules/.installed', lock)
}

// On Linux the app's windows are Chromium's; on macOS and Windows Electron brings its own.
if (process.platform === 'linux') {
  const missing = [
    ...(process.env.CHROMIUM || isThere('chromium', 'chromium-browser', 'google-chrome') ? [] : ['chromium']),
    ...(writesKorean() ? [] : ['fonts-noto-cjk']),
  ]
  const install = `apt-get install -y --no-install-recommends ${missing.join(' ')}`
  if (missing.length && isThere('apt-get') && process.getuid() === 0) {
    console.log(`Installing ${missing.join(' and ')} …`)
    run(`apt-get update -qq && DEBIAN_FRONTEND=noninteractive ${install} -qq >/dev/null`)
  } else if (missing.length) {
    const how = isThere('apt-get') ? `sudo ${install}` : `install ${missing.join(' and ')}`
    console.error(`Orvanel needs ${missing.join(' and ')} on this machine: ${how}`)
    if (missing.includes('chromium')) process.exit(1)
  }
}

function isThere(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.some(name => folders.some(folder => existsSync(join(folder, name))))
}

function writesKorean() {
  try {
    return execFileSync('fc-list', [':lang=ko', 'file'], { stdio: ['ignore', 'pipe', 'ignore'] }).length > 0
  } catch {
    return false
  }
}
