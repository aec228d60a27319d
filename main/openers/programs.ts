import { execFile, spawn } from 'node:child_process'

/** Every program that the app starts for the user is started here, never through a shell. */
export interface Programs {
  /** Runs a command to its end and answers its output; it is killed after the time-out. */
  run(command: string, args: string[], timeoutMs?: number): Promise<string>
  /** Starts an application that keeps running when this app quits. */
  start(path: string, args: string[]): Promise<void>
}

export const programs: Programs = {
  run: (command, args, timeoutMs = 10_000) =>
    new Promise((resolve, reject) => {
      execFile(
        command,
        args,
        { timeout: timeoutMs, killSignal: 'SIGKILL', encoding: 'utf8' },
        (error, stdout, stderr) => {
          if (error) reject(new Error(stderr.trim() || error.message.trim()))
          else resolve(stdout)
        },
      )
    }),

  start: (path, args) =>
    new Promise((resolve, reject) => {
      // Detached, it gets no console. `windowsHide` would hide the application's own window as well.
      const child = spawn(path, args, { detached: true, stdio: 'ignore' })
      child.once('error', reject)
      child.once('spawn', () => {
        child.unref()
        resolve()
      })
    }),
}
