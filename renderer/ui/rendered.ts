/** Waits until React has rendered pending changes. Not by an animation frame, which a hidden window never gets. */
export const rendered = (): Promise<void> =>
  new Promise(done => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      done()
    }
    // In a microtask, as React schedules a change that has just been made.
    queueMicrotask(() => port2.postMessage(null))
  })
