import { createHmac, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { WebSocket } from 'ws'

const ORIGIN = 'chrome-extension://abcdefghijklmnopabcdefghijklmnop'

interface Tab {
  title: string
  url: string
  text: string
}

/** A fake browser extension, connected to the app's browser bridge: it pairs with a code, and reports one tab. */
export async function connectExtension(port: number, tab: Tab) {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`, { origin: ORIGIN })
  const send = (message: object) => socket.send(JSON.stringify(message))
  const instance = randomUUID()
  let onPairAnswer = (_paired: boolean) => {}

  socket.on('message', data => {
    const { activity, id } = JSON.parse(String(data))
    if (activity === 'paired' || activity === 'error') onPairAnswer(activity === 'paired')
    if (activity !== 'read') return
    // The text is always sent, so that a story can check that the app stores it only from permitted sites.
    const content = { status: 'captured', body: tab.text, selection: '', truncated: false }
    const window = { instance, windowId: 1, tabId: 1, private: false, focused: true }
    send({ activity: 'sample', id, sample: { ...window, title: tab.title, url: tab.url, content } })
  })
  await once(socket, 'open')

  return {
    /** Whether the app accepted the code. */
    pair(code: string): Promise<boolean> {
      const nonce = randomUUID()
      const proof = createHmac('sha256', code).update(`orvanel-activity-pair\n${nonce}`).digest('hex')
      return new Promise(resolve => {
        onPairAnswer = resolve
        send({ activity: 'pair', nonce, proof })
      })
    },
    [Symbol.dispose]: () => socket.terminate(),
  }
}
