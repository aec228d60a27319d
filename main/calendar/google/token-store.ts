import { readFileSync, rmSync } from 'node:fs'
import { safeStorage } from 'electron'
import { writeFileAtomicallySync } from '#main/files/write-atomically.ts'
import type { GoogleToken, TokenStore } from './auth.ts'

/** One grant in one file, encrypted by the operating system. */
export class EncryptedTokenStore implements TokenStore {
  private readonly file: string

  constructor(file: string) {
    this.file = file
  }

  /** A file that is missing or can't be read means no grant. */
  load(): GoogleToken | null {
    try {
      return JSON.parse(safeStorage.decryptString(readFileSync(this.file)))
    } catch {
      return null
    }
  }

  /** Runs at every refresh, so a crash while writing must leave the old file complete. */
  save(token: GoogleToken): void {
    writeFileAtomicallySync(this.file, safeStorage.encryptString(JSON.stringify(token)))
  }

  clear(): void {
    try {
      rmSync(this.file)
    } catch {
      // A grant that can't be deleted from disk is deleted after its next refresh.
    }
  }
}
