import { fork } from 'node:child_process'
import { once } from 'node:events'

/** Starts a script in its own process, which answers calls and can be killed. */
export async function startProcess<Served extends object>(script: string, ...args: string[]) {
  const child = fork(new URL(script, import.meta.url), args, {
    env: { ...process.env, NO_PROXY: '127.0.0.1' },
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
  })
  let complaints = ''
  child.stderr!.on('data', data => {
    complaints += data
  })
  const waiting = new Map<number, (answer: Answer) => void>()
  child.on('message', (answer: Answer) => waiting.get(answer.call)?.(answer))
  child.on('exit', () => {
    for (const [call, settle] of waiting) settle({ call, error: `The process has ended: ${complaints}` })
  })
  let calls = 0
  const call = <Name extends keyof Served>(name: Name, ...given: unknown[]) =>
    new Promise<Result<Served[Name]>>((resolve, reject) => {
      const call = ++calls
      waiting.set(call, ({ value, error }) => {
        waiting.delete(call)
        if (error === undefined) resolve(value as Result<Served[Name]>)
        else reject(new Error(error))
      })
      child.send(
        { call, name, args: given },
        error => error && waiting.get(call)?.({ call, error: error.message }),
      )
    })
  const exited = once(child, 'exit')
  return {
    call,
    async kill(signal: NodeJS.Signals = 'SIGKILL') {
      child.kill(signal)
      await exited
    },
  }
}

/** The other side: answers each call with the result of the function with its name. */
export function serve(served: Record<string, (...args: never[]) => unknown>) {
  process.on('message', async ({ call, name, args }: { call: number; name: string; args: never[] }) => {
    try {
      process.send!({ call, value: await served[name]!(...args) })
    } catch (error) {
      process.send!({ call, error: String(error) })
    }
  })
  process.on('disconnect', () => process.exit())
}

interface Answer {
  call: number
  value?: unknown
  error?: string
}

// biome-ignore lint/suspicious/noExplicitAny: any function, only its result matters
type Result<Served> = Served extends (...args: any[]) => infer Value ? Awaited<Value> : never
