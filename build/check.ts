// Runs the type checks of every top folder, the checks of cycles and refusals, and the lint, all in parallel;
// prints only errors. local/tsconfig.app.json checks main/ against local/desktop: its errors show what the
// app uses of Electron and the stand-in lacks.
import { spawn } from 'node:child_process'
import { join } from 'node:path'

const bin = (name: string) => join('node_modules', '.bin', name)
const jobs = [
  ...['shared', 'main', 'window-api', 'renderer', 'local', 'tests'].map(folder => [bin('tsc'), '-p', folder]),
  [bin('tsc'), '-p', 'local/tsconfig.app.json'],
  ['node', 'build/check-cycles.ts'],
  ['node', 'build/check-refusals.ts'],
  [bin('biome'), 'check', '--error-on-warnings', '--diagnostic-level=warn'],
]
const codes = await Promise.all(
  jobs.map(
    ([command = '', ...args]) =>
      new Promise<number>(done => {
        spawn(command, args, { stdio: 'inherit', shell: process.platform === 'win32' }).on('exit', code =>
          done(code ?? 1),
        )
      }),
  ),
)
process.exitCode = Math.max(...codes)
