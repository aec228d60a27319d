import { unfilled } from '#main/unfilled.ts'

export interface BridgeStatus {
  port: number | null
  profiles: { label: string | null; windows: number; folded: number }[]
}

/** The app's end of the link with its browser extension, one connection for each browser profile. */
export class BrowserBridge {
  status(): BridgeStatus {
    return unfilled()
  }
}
