// The app's end of the connection to a story test: it gives the test access to the browser and runs the
// test's functions here. With DESKTOP_INSPECT the test isn't the parent process (`npm start` is), and reads
// the browser's address from the output.
import { Server } from 'node:net'
import { startChromium } from './chromium.ts'
import * as electron from './electron.ts'

// Stories run in parallel, so a fixed port that the app requests is replaced with a free one.
const { listen } = Server.prototype
Server.prototype.listen = function (this: Server, ...args: unknown[]) {
  const [port, ...rest] = args
  return listen.apply(this, [typeof port === 'number' ? 0 : port, ...rest] as Parameters<typeof listen>)
} as typeof listen

interface Request {
  id: number
  code: string
  arg: unknown
}

process.on('message', async ({ id, code, arg }: Request) => {
  if (!code) return // a message from `npm start`
  try {
    // A function that the test sent to its own app as text.
    const run = new Function(`return (${code})`)() as (layer: typeof electron, arg: unknown) => unknown
    process.send?.({ id, value: await run(electron, arg) })
  } catch (error) {
    process.send?.({ id, error: String(error) })
  }
})
process.channel?.unref() // the connection alone must not keep the app running
process.on('disconnect', () => electron.app.exit(1)) // the test has ended

const inspected = Boolean(process.env.DESKTOP_INSPECT)
// An interrupted test closes this app's standard input, which ends the app.
if (inspected) process.stdin.on('end', () => electron.app.exit(1)).resume()

void electron.app.whenReady().then(async () => {
  const started = await startChromium().catch(() => undefined) // the app itself reports why it can't start
  const bound = await started?.context.browser()?.bind(`orvanel-${process.pid}`)
  if (!bound) return
  if (inspected) console.log(`Playwright can connect at ${bound.endpoint}`)
  else process.send?.({ endpoint: bound.endpoint })
})
