// Installs what is missing, once. Runs on any Node version, before anything is installed: plain JavaScript,
// without imports of ours.
import { execFileSync, execSync } from 'node:child_process'
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'

const run = command => execSync(command, { stdio: 'inherit' })
const read = file => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

const windows = process.platform === 'win32'
/** The pinned Node has no package for Windows on ARM, so the machine's own is used there. */
const ownNode = windows && process.arch === 'arm64'
/** The path to which the running Node is moved while the packages are replaced. */
const SET_ASIDE = '.node-in-use.exe'

if (ownNode && Number.parseInt(process.versions.node, 10) < 24) {
  console.error(`On Windows on ARM, Orvanel needs Node 24 or later; this is Node ${process.versions.node}.`)
  process.exit(1)
}

// The sync client's library needs this runtime, and so does the download of Electron, whose own error message
// would be misleading.
if (windows && !existsSync(join(process.env.SystemRoot ?? 'C:/Windows', 'System32/vcruntime140.dll'))) {
  const how = `winget install Microsoft.VCRedist.2015+.${process.arch}`
  console.error(`Orvanel needs Microsoft's Visual C++ runtime on this PC: ${how}`)
  process.exit(1)
}

rmSync(SET_ASIDE, { force: true })
const lock = read('package-lock.json')
if (read('node_modules/.installed') !== lock) {
  console.log('Installing packages …')
  // Windows can't delete a running program, but can move it; npm scripts run on the Node in node_modules.
  if (windows && process.execPath.startsWith(resolve('node_modules'))) renameSync(process.execPath, SET_ASIDE)
  // The database driver includes its binaries, but its install script would compile it again: only the script
  // of `node` runs.
  npm('ci --ignore-scripts --no-audit --no-fund')
  if (!ownNode) npm('rebuild node')
  // This leaves a second hard link to the running binary, which couldn't be deleted either.
  rmSync('node_modules/node/node_modules', { recursive: true, force: true })
  writeFileSync('node_modules/.installed', lock)
}

// On Linux, Chromium shows the app's windows; on macOS and Windows, Electron has its own.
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

/** Runs npm with the Node with which the user started it. */
function npm(command) {
  const { npm_node_execpath: node, npm_execpath: script } = process.env
  run(`${node && script ? `"${node}" "${script}"` : 'npm'} ${command} --loglevel=error`)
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
