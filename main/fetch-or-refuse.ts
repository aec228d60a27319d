import { type RefusalName, refusalText } from '#shared/language/refusal.ts'

/** `fetch` that fails with a message for the user when no answer comes. A cancellation keeps its own reason. */
export async function fetchOrRefuse(
  unreachable: RefusalName,
  address: string,
  init?: RequestInit,
): Promise<Response> {
  try {
    return await fetch(address, init)
  } catch (cause) {
    const timedOut = cause instanceof Error && cause.name === 'TimeoutError'
    if (init?.signal?.aborted && !timedOut) throw cause
    throw new Error(refusalText(unreachable), { cause })
  }
}
