// Installs what is missing, once. Runs before anything is installed, and tells users of older Node versions which one
// they need: plain JavaScript that Node 12 can load, without imports of ours.
import { execFileSync, execSync, spawn, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { delimiter, join, resolve } from 'node:path'

const read = file => {
  try {
    return fs.readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

const windows = process.platform === 'win32'
/** The pinned Node has no package for Windows on ARM, so the machine's own is used there. */
const ownNode = windows && process.arch === 'arm64'
/** The path to which the running Node is moved while the packages are replaced. */
const SET_ASIDE = '.node-in-use.exe'

// On other versions, npm leaves out the bundler's native package, without an error. What counts is the Node that runs
// npm: this script may already run on the one in node_modules.
const [, version] = /node\/v(\S+)/.exec(process.env.npm_config_user_agent) || ['', process.versions.node]
const [major, minor] = version.split('.').map(Number)
if (ownNode ? major < 24 : major < 23 && !(minor >= { 20: 19, 22: 12 }[major])) {
  const needed = ownNode ? '24 or later on Windows on ARM' : '22.12 or later, or Node 20 from 20.19 on'
  console.error(`Orvanel needs Node ${needed}; this is Node ${version}.`)
  process.exit(1)
}

// The sync client's library needs this runtime, and so does the download of Electron, whose own error message
// would be misleading.
if (windows && !fs.existsSync(join(process.env.SystemRoot || 'C:/Windows', 'System32/vcruntime140.dll'))) {
  const how = `winget install Microsoft.VCRedist.2015+.${process.arch}`
  console.error(`Orvanel needs Microsoft's Visual C++ runtime on this PC: ${how}`)
  process.exit(1)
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
    execSync(`apt-get update -qq && DEBIAN_FRONTEND=noninteractive ${install} -qq >/dev/null`, {
      stdio: 'inherit',
    })
  } else if (missing.length) {
    const how = isThere('apt-get') ? `sudo ${install}` : `install ${missing.join(' and ')}`
    console.error(`Orvanel needs ${missing.join(' and ')} on this machine: ${how}`)
    if (missing.includes('chromium')) process.exit(1)
  }
}

fs.rmSync(SET_ASIDE, { force: true })
const lock = read('package-lock.json')
const { packages } = JSON.parse(lock)
if (read('node_modules/.installed') !== lock || missingPackage()) installPackages()

function installPackages() {
  console.log('Installing packages …')
  // Windows can't delete a running program, but can move it; npm scripts run on the Node in node_modules.
  if (windows && process.execPath.startsWith(resolve('node_modules'))) {
    fs.renameSync(process.execPath, SET_ASIDE)
  }
  // Runs npm with the Node with which the user started it.
  const { npm_node_execpath: node, npm_execpath: script } = process.env
  const npm = `${node && script ? `"${node}" "${script}"` : 'npm'} --loglevel=error`
  // The database driver includes its binaries, but its install script would compile it again: only the script
  // of `node` runs.
  const install = `${npm} ci --ignore-scripts --no-audit --no-fund`
  const child = spawn(ownNode ? install : `${install} && ${npm} rebuild node`, {
    stdio: 'inherit',
    shell: true,
    // In a process group of its own, which can be killed as a whole.
    detached: !windows,
  })
  // After Ctrl+C, npm would go on for half a minute, and then delete what the next start has installed.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      if (windows) spawnSync('taskkill', ['/t', '/f', '/pid', child.pid])
      else process.kill(-child.pid, 'SIGKILL')
      process.exit(1)
    })
  }
  child.on('exit', code => {
    if (code !== 0) process.exit(1)
    // This leaves a second hard link to the running binary, which couldn't be deleted either.
    fs.rmSync('node_modules/node/node_modules', { recursive: true, force: true })
    const missing = missingPackage()
    if (missing) {
      console.error(`npm could not install ${missing}. Check your connection, and start again.`)
      process.exit(1)
    }
    fs.writeFileSync('node_modules/.installed', lock)
  })
}

/** A package for this machine that isn't there: npm leaves out a native one that it can't download, without an error. */
function missingPackage() {
  const fits = (allowed, own) => !allowed || allowed.includes(own)
  return Object.keys(packages).find(path => {
    const { os, cpu, libc } = packages[path]
    // The pinned Node has no package for another libc.
    return (
      fits(os, process.platform) &&
      fits(cpu, process.arch) &&
      fits(libc, 'glibc') &&
      !fs.existsSync(path || '.')
    )
  })
}

function isThere(...names) {
  const folders = (process.env.PATH || '').split(delimiter)
  return names.some(name => folders.some(folder => fs.existsSync(join(folder, name))))
}

function writesKorean() {
  try {
    return execFileSync('fc-list', [':lang=ko', 'file'], { stdio: ['ignore', 'pipe', 'ignore'] }).length > 0
  } catch {
    return false
  }
}
