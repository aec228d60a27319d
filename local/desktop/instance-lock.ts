import { mkdirSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type OnSecond = (argv: string[], folder: string, data: unknown) => void

/**
 * Locks the data folder for this process, and answers a function that unlocks it; undefined if another process has
 * the lock, which is then told of this launch. The lock is a file, since the answer is needed synchronously.
 */
export function holdInstanceLock(
  userData: string,
  data: unknown,
  onSecond: OnSecond,
): (() => void) | undefined {
  const folder = join(userData, 'instance')
  const holder = join(folder, 'holder')
  mkdirSync(folder, { recursive: true })
  while (!take(holder)) {
    if (isAlive(read(holder))) {
      writeFileSync(
        join(folder, `launch-${process.pid}`),
        JSON.stringify([process.argv, process.cwd(), data ?? null]),
      )
      return undefined
    }
    rmSync(holder, { force: true })
  }

  const watcher = watch(folder, { persistent: false }, () => {
    for (const name of readdirSync(folder).filter(name => name.startsWith('launch-'))) {
      let launch: Parameters<OnSecond>
      try {
        launch = JSON.parse(read(join(folder, name)))
      } catch {
        continue // incomplete: the watcher calls again
      }
      rmSync(join(folder, name), { force: true })
      onSecond(...launch)
    }
  })
  const release = () => {
    watcher.close()
    if (read(holder) === identity(process.pid)) rmSync(holder, { force: true })
  }
  process.on('exit', release)
  return release
}

function take(holder: string): boolean {
  try {
    writeFileSync(holder, identity(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

/** Linux reuses process ids, so the start time is added. */
function identity(pid: number): string {
  const started = read(`/proc/${pid}/stat`).split(') ').at(-1)?.split(' ')[19] ?? ''
  return `${pid} ${started}`
}

function isAlive(holder: string): boolean {
  const pid = Number(holder.split(' ')[0])
  if (!pid || identity(pid) !== holder) return false
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
