import type { BrowserWindow } from 'electron'
import type { LeaveResult, ProfileGate } from '#main/ipc/profile-gate.ts'
import { refusalText } from '#shared/language/refusal.ts'
import type { AccountStatus } from '#shared/records/account.ts'

export interface DepartureDeps {
  gate: ProfileGate
  hasProfile: boolean
  phase(): AccountStatus['phase']
  /** Tells every window how the account stands. */
  announceAccount(): void
  quit(): void
}

/**
 * Closing, quitting, exporting and updating: what the app itself leaves the profile for. While one of them holds
 * the gate, news of the account wait, since an idle account would otherwise open it half-way.
 */
export class Departure {
  /** A quit has been asked; a close round that succeeds ends in it. */
  quitting = false
  private readonly deps: DepartureDeps
  private holding: 'close' | 'export' | 'update' | null = null
  /** The next close or quit passes without a round. */
  private allowed = false

  constructor(deps: DepartureDeps) {
    this.deps = deps
  }

  /** Whether news of an idle account wait for the end of a round. */
  holdsBack(status: AccountStatus): boolean {
    return this.holding !== null && status.phase === 'idle'
  }

  /** A new main window closes like the first one. */
  windowCreated(): void {
    this.allowed = false
  }

  windowClosed(): void {
    if (!this.quitting) this.allowed = false
  }

  /** Holds a close (of `window`) or a quit back until every window has saved. */
  prepareClose(event: { preventDefault(): void }, window?: BrowserWindow): void {
    const { gate, hasProfile, phase } = this.deps
    if (!hasProfile || this.allowed || phase() === 'restarting') return
    event.preventDefault()
    // A quit asked meanwhile is carried out by the round under way.
    if (this.holding === 'close') return
    if (gate.locked()) {
      this.quitting = false
      return
    }
    void this.close(window)
  }

  /** Runs `work` while every window stands still, its drafts kept. */
  async export<Result>(work: () => Promise<Result>): Promise<Result> {
    const { gate } = this.deps
    gate.assertOpen()
    this.holding = 'export'
    try {
      const left = await gate.prepareLeave(false, true)
      if (!left.ok) throw new Error(left.reason)
      return await work()
    } finally {
      this.release()
    }
  }

  /** Leaves the profile for the installation of an update; the app may then quit without asking again. */
  async prepareUpdate(): Promise<LeaveResult> {
    const { gate, phase } = this.deps
    if (this.holding || gate.locked() || phase() !== 'idle') {
      return { ok: false, reason: refusalText('finishSavingFirst') }
    }
    this.holding = 'update'
    const left = await gate.prepareLeave(false)
    if (left.ok) {
      this.allowed = true
      this.quitting = true
    }
    return left
  }

  resumeUpdate(): void {
    if (this.holding !== 'update') return
    this.allowed = false
    this.quitting = false
    this.release()
  }

  private async close(window?: BrowserWindow): Promise<void> {
    this.holding = 'close'
    try {
      this.allowed = (await this.deps.gate.prepareLeave(false)).ok
    } catch (error) {
      console.error('[orvanel] 종료 전 저장을 마치지 못했습니다:', error)
    }
    this.release()
    if (!this.allowed) {
      this.quitting = false
    } else if (this.quitting) {
      this.deps.quit()
    } else {
      if (window && !window.isDestroyed()) window.close()
      this.allowed = false
    }
  }

  private release(): void {
    this.holding = null
    this.deps.gate.resume()
    this.deps.announceAccount()
  }
}
