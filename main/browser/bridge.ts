import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { logFailure } from '#shared/log.ts'

export const BRIDGE_PORTS = [17325, 17326, 17327, 17328, 17329]
const ACK_TIMEOUT_MS = 1_500
const CLAIM_TIMEOUT_MS = 8_000
const EXPECT_MS = 30_000
const LARGEST_MESSAGE = 65_536

/** A browser profile, identified by its folder's name. Every browser has a "Default", so Edge is marked separately. */
export interface ProfileName {
  label: string
  edge: boolean
}

/** A browser profile that the user can choose. */
export interface ProfileChoice {
  /** The name of the profile's folder, as the browser's `--profile-directory` switch takes it. */
  dir: string
  name: string
  /** The browser's name, if there are profiles of several browsers. */
  browser?: string
}

export interface BridgeStatus {
  port: number | null
  profiles: { label: string | null; windows: number; folded: number }[]
}

interface Connection {
  socket: WebSocket
  edge: boolean
  label: string | null
  windows: number
  folded: number
  greeted: boolean
}

type ProfileBridgeMessage = Record<string, unknown>

/**
 * The WebSocket server for the app's browser extension, which connects once from each browser profile. The
 * bridge finds out which profile a connection belongs to, and minimises or raises its windows.
 */
export class BrowserBridge {
  /** Handles the extension's messages for activity recording. */
  onActivity: ((origin: string, socket: WebSocket, message: Record<string, unknown>) => void) | null = null
  onClosed: ((socket: WebSocket) => void) | null = null

  private readonly profileChoices: () => ProfileChoice[]
  private server: WebSocketServer | null = null
  private port: number | null = null
  private readonly connections = new Set<Connection>()
  private readonly acknowledgements = new Map<number, () => void>()
  private sequence = 0
  private expecting: (ProfileName & { until: number }) | null = null
  private claiming: (ProfileName & { succeed(): void }) | null = null

  /** `profileChoices`: the profiles to offer if an extension doesn't know its own. */
  constructor(profileChoices: () => ProfileChoice[]) {
    this.profileChoices = profileChoices
  }

  /** Answers the port, or null if none is free. */
  async listen(ports: readonly number[] = BRIDGE_PORTS): Promise<number | null> {
    for (const port of ports) {
      const server = await bind(port)
      if (!server) continue
      server.on('connection', (socket, request) => this.accept(socket, request))
      this.server = server
      this.port = (server.address() as AddressInfo).port
      return this.port
    }
    return null
  }

  close(): void {
    for (const { socket } of this.connections) socket.close()
    this.connections.clear()
    this.server?.close()
    this.server = null
    this.port = null
  }

  status(): BridgeStatus {
    const profiles = [...this.connections].map(({ label, windows, folded }) => ({ label, windows, folded }))
    return { port: this.port, profiles }
  }

  isConnected(profile: ProfileName): boolean {
    return this.find(profile) !== undefined
  }

  /**
   * Finds out which connection belongs to a profile by raising that profile; false when none reports that it
   * came forward.
   */
  async claimProfile(profile: ProfileName, raise: () => Promise<unknown>): Promise<boolean> {
    if (this.claiming) return false
    return new Promise(resolve => {
      const end = (found: boolean) => {
        clearTimeout(timer)
        this.claiming = null
        this.expecting = null
        resolve(found)
      }
      const timer = setTimeout(end, CLAIM_TIMEOUT_MS, false)
      this.claiming = { ...profile, succeed: () => end(true) }
      this.expectProfile(profile, CLAIM_TIMEOUT_MS)
      raise().catch(logFailure('raising a browser profile'))
    })
  }

  /** The next browser that connects without knowing its profile is assumed to have this one. */
  expectProfile(profile: ProfileName, withinMs = EXPECT_MS): void {
    this.expecting = { ...profile, until: Date.now() + withinMs }
  }

  /** Resolves once all windows are minimised: a late one would undo the next steps of a session start. */
  async foldAllBut(keep: readonly ProfileName[]): Promise<void> {
    const others = [...this.connections].filter(connection => !keep.some(name => answersTo(connection, name)))
    await Promise.all(others.map(connection => this.command(connection, 'fold')))
  }

  /** Whether the profile's windows have come forward. */
  async unfoldProfile(profile: ProfileName): Promise<boolean> {
    const connection = this.find(profile)
    return !!connection?.windows && this.command(connection, 'unfold')
  }

  private find(profile: ProfileName): Connection | undefined {
    return [...this.connections].find(connection => answersTo(connection, profile))
  }

  private accept(socket: WebSocket, { headers }: IncomingMessage): void {
    const { origin } = headers
    if (!origin?.startsWith('chrome-extension://')) {
      // Any web page can connect this far, and continue to send while its connection closes. Without a
      // listener, an error would end the app.
      socket.on('error', () => {})
      socket.close()
      return
    }
    const edge = /\bEdg\//.test(headers['user-agent'] ?? '')
    const connection: Connection = { socket, edge, label: null, windows: 0, folded: 0, greeted: false }
    this.connections.add(connection)
    socket.on('message', data => {
      const message = parse(String(data))
      if (!message) return
      if ('activity' in message) this.onActivity?.(origin, socket, message)
      else this.receive(connection, message)
    })
    const forget = () => {
      if (this.connections.delete(connection)) this.onClosed?.(socket)
    }
    socket.on('close', forget)
    socket.on('error', forget)
    try {
      const profiles = this.profileChoices()
      if (profiles.length > 0) send(socket, { profiles })
    } catch {
      // The extension then offers no choice, and the user can still raise the profile from its vesk.
    }
  }

  private receive(connection: Connection, message: ProfileBridgeMessage): void {
    if (typeof message.windows === 'number') connection.windows = message.windows
    if (typeof message.folded === 'number') connection.folded = message.folded
    if (typeof message.hello === 'string') this.greet(connection, message.hello, message.forget === true)
    const { claiming } = this
    if (message.focused === true && claiming?.edge === connection.edge) this.name(connection, claiming.label)
    if (typeof message.ack === 'number') this.acknowledgements.get(message.ack)?.()
  }

  private greet(connection: Connection, label: string, forget: boolean): void {
    const first = !connection.greeted
    connection.greeted = true
    if (label && !this.find({ label, edge: connection.edge })) connection.label = label
    else if (!label && forget) connection.label = null
    const { expecting } = this
    if (connection.label !== null || !first || !expecting) return
    if (expecting.edge === connection.edge && expecting.until > Date.now()) {
      this.name(connection, expecting.label)
    }
  }

  private name(connection: Connection, label: string): void {
    for (const other of this.connections) {
      if (other === connection || !answersTo(other, { label, edge: connection.edge })) continue
      other.label = null
      send(other.socket, { youAre: null })
    }
    connection.label = label
    this.expecting = null
    this.claiming?.succeed()
    send(connection.socket, { youAre: label })
  }

  private command({ socket }: Connection, command: 'fold' | 'unfold'): Promise<boolean> {
    const id = ++this.sequence
    return new Promise(resolve => {
      const end = (done: boolean) => {
        clearTimeout(timer)
        this.acknowledgements.delete(id)
        resolve(done)
      }
      const timer = setTimeout(end, ACK_TIMEOUT_MS, false)
      this.acknowledgements.set(id, () => end(true))
      if (!send(socket, { id, do: command })) end(false)
    })
  }
}

const answersTo = ({ label, edge }: Connection, profile: ProfileName) =>
  label === profile.label && edge === profile.edge

function bind(port: number): Promise<WebSocketServer | null> {
  return new Promise(resolve => {
    const server = new WebSocketServer({ host: '127.0.0.1', port, maxPayload: LARGEST_MESSAGE })
    server.once('listening', () => resolve(server))
    server.on('error', () => resolve(null))
  })
}

function parse(text: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

function send(socket: WebSocket, message: ProfileBridgeMessage): boolean {
  try {
    if (socket.readyState !== socket.OPEN) return false
    socket.send(JSON.stringify(message), () => {})
    return true
  } catch {
    return false
  }
}
