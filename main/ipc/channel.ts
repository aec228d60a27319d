import type { WebContents } from 'electron'
import type { TableName } from '#shared/records/tables.ts'

type Operation = (...args: never[]) => unknown

/** What the registry does around an operation. */
export interface Around<Result = unknown> {
  /** Tables that the other windows read again once the operation has succeeded. */
  changes?: readonly TableName[]
  /** Awaited before the answer, whether the operation succeeded or failed. */
  settled?: () => Promise<void>
  /** Started after a success; the answer doesn't wait for it, and its failure is nobody's. */
  afterwards?: (result: Result) => unknown
  /** Work that has to end before the profile can be left. */
  foreground?: true
  /** What saves or cancels stays possible while the windows are being asked to leave. */
  whileLeaving?: true
  /** Only the main window may ask. */
  mainWindowOnly?: true
  /** The window that made the change hears of it as well. */
  tellsCaller?: true
}

/** One request that windows may make. `Ask` is the operation as a window calls it. */
export interface Channel<Ask extends Operation = Operation> extends Around {
  operation: Operation
  /** Whether the operation is told, as its first argument, which page asks. */
  withSender?: true
  /** Only for the compiler: the window API's types are read from it. */
  readonly ask?: Ask
}

/** Namespaces with their requests, as a topic's channel file lists them. */
export type Channels = Record<string, Record<string, Channel>>

type Result<Ask extends Operation> = Awaited<ReturnType<Ask>>

/** A request answered by the method of a service: `create: calls(items, 'create', { changes: ['items'] })`. */
export function calls<Service extends { [K in Name]: Operation }, Name extends keyof Service>(
  service: Service,
  name: Name,
  around?: Around<Result<Service[Name]>>,
): Channel<Service[Name]> {
  return { ...(around as Around), operation: (...args) => service[name](...args) }
}

/** A request with a step of its own beside the service's. */
export function runs<Ask extends Operation>(operation: Ask, around?: Around<Result<Ask>>): Channel<Ask> {
  return { ...(around as Around), operation }
}

/** A request whose answer depends on the page that asks; the window doesn't pass that argument. */
export function runsFor<Args extends unknown[], Answer>(
  operation: (sender: WebContents, ...args: Args) => Answer,
  around?: Around<Awaited<Answer>>,
): Channel<(...args: Args) => Answer> {
  return { ...(around as Around), operation, withSender: true }
}
