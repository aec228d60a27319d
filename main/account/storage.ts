import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  type Stats,
  statSync,
} from 'node:fs'
import { basename, dirname, isAbsolute, join, normalize } from 'node:path'
import { writeFileAtomicallySync } from '#main/files/write-atomically.ts'
import { errorMessage } from '#shared/error-message.ts'
import { refusal, refusalText } from '#shared/language/refusal.ts'
import type { AccountPrincipal } from './identity.ts'
import {
  type AccountDeletion,
  type AccountRecord,
  emptyRecord,
  SESSION_KEY,
  validateRecord,
} from './record.ts'

const FILE_NAME = 'account-session.bin'

/** The operating system's encryption of texts. */
export interface Sealing {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Buffer
  decryptString(sealed: Buffer): string
}

/** Someone tried to sign in as a different user than the one remembered here. */
export class AccountMismatchError extends Error {
  override readonly name = 'AccountMismatchError'

  constructor() {
    super(refusalText('signOutBeforeSwitchingAccounts'))
  }
}

/**
 * The account that this device remembers: one encrypted file, always replaced as a whole. It is also the
 * storage of the back-end client, so that renewed sessions are stored in the same record.
 */
export class SecureAccountStorage {
  private readonly file: string
  private readonly sealing: Sealing
  private snapshot: AccountRecord | null = null
  /** After a sign-out nothing is written to disk any more. */
  private memoryOnly = false
  /** The client's last change is only in memory, since writing it to disk failed. */
  private unsaved = false

  constructor(file: string, sealing: Sealing) {
    if (!isAbsolute(file) || normalize(file) !== file || basename(file) !== FILE_NAME) {
      throw new Error('Invalid account storage path')
    }
    this.file = file
    this.sealing = sealing
  }

  /** The record on disk, or null when there is none. */
  read(): AccountRecord | null {
    try {
      const path = this.checkedPath()
      if (!path || !look(path, lstatSync)) return null
      this.requireEncryption()
      return validateRecord(JSON.parse(this.sealing.decryptString(readFileSync(path))))
    } catch {
      throw refusal('yourSignInInformationNeedsAttention')
    }
  }

  /** Remembers the signed-in user, and replaces anything stored for the same user. */
  remember(principal: AccountPrincipal, sdkValues: Record<string, string>): void {
    if (this.memoryOnly) throw refusal('thisAccountStorageHasBeenSignedOut')
    const record = validateRecord({ version: 1, principal, sdk: sdkValues }, true)
    const stored = this.read()?.principal
    if (
      stored &&
      (stored.userId !== record.principal?.userId || stored.authOrigin !== record.principal.authOrigin)
    ) {
      throw new AccountMismatchError()
    }
    this.write(record)
    this.snapshot = record
  }

  /** The client reads twice a minute; each read also retries a write that failed. */
  getItem(key: string): string | null {
    checkSdkKey(key)
    if (this.unsaved) this.save()
    return (key === SESSION_KEY && this.current().sdk[SESSION_KEY]) || null
  }

  setItem(key: string, value: string): void {
    if (key !== SESSION_KEY) throw new Error('Invalid account storage key')
    const current = this.current()
    if (!current.principal) throw refusal('noRememberedAccountWasFound')
    this.keep(validateRecord({ ...current, sdk: { [SESSION_KEY]: value } }, true))
  }

  removeItem(key: string): void {
    checkSdkKey(key)
    if (key === SESSION_KEY) this.keep({ ...this.current(), sdk: {} })
  }

  /** Signs out: clears the file, while the client can still read its session to tell the back end. */
  forget(): void {
    const kept = this.current()
    this.write(emptyRecord())
    this.snapshot = kept
    this.memoryOnly = true
  }

  setDeletion(deletion: AccountDeletion | null): void {
    const { deletion: _replaced, ...rest } = this.changeable()
    const record = validateRecord(deletion ? { ...rest, deletion } : rest)
    this.write(record)
    this.snapshot = record
  }

  markClosed(): void {
    const record = validateRecord({ ...this.changeable(), sdk: {}, closed: true })
    this.write(record)
    this.snapshot = record
  }

  /** Renames an unreadable file, and starts over without an account. */
  preserveUnreadable(): string {
    const path = this.checkedPath()
    if (!path || !look(path, lstatSync)) throw refusal('noSignInRecordIsAvailableToPreserve')
    const preserved = join(dirname(path), `account-session.unreadable-${randomUUID()}.bin`)
    renameSync(path, preserved)
    this.snapshot = emptyRecord()
    this.memoryOnly = true
    this.unsaved = false
    return preserved
  }

  private current(): AccountRecord {
    this.snapshot ??= this.read() ?? emptyRecord()
    return this.snapshot
  }

  private changeable(): AccountRecord {
    const current = this.current()
    if (!current.principal || this.memoryOnly) throw refusal('noRememberedAccountWasFound')
    return current
  }

  /**
   * Doesn't fail when the disk does: the server has replaced the old session, and this launch continues with
   * the new one.
   */
  private keep(record: AccountRecord): void {
    this.snapshot = record
    if (!this.memoryOnly) this.save()
  }

  private save(): void {
    try {
      this.write(this.current())
    } catch (error) {
      if (!this.unsaved) console.error('[orvanel] the session will be saved later:', errorMessage(error))
      this.unsaved = true
    }
  }

  private requireEncryption(): void {
    if (!this.sealing.isEncryptionAvailable()) throw refusal('couldNotSecurelySaveYourSignInInformation')
  }

  private write(record: AccountRecord): void {
    this.requireEncryption()
    const sealed = this.sealing.encryptString(JSON.stringify(record))
    const folder = dirname(this.checkedPath(true)!)
    chmodSync(folder, 0o700)
    writeFileAtomicallySync(this.checkedPath()!, sealed, {
      temporaryName: `.account-session-${randomUUID()}.tmp`,
    })
    this.unsaved = false
  }

  /**
   * The file's real path, or null when its folder is missing; a symbolic link in place of the file is never followed.
   */
  private checkedPath(create = false): string | null {
    const folder = dirname(this.file)
    const found = look(folder, statSync)
    if (found ? !found.isDirectory() : look(folder, lstatSync)) throw new Error('Unsafe storage directory')
    if (!found) {
      if (!create) return null
      mkdirSync(folder, { recursive: true, mode: 0o700 })
    }
    const path = join(realpathSync(folder), FILE_NAME)
    if (look(path, lstatSync)?.isFile() === false) throw new Error('Unsafe storage file')
    return path
  }
}

const look = (path: string, stat: (path: string, options: { throwIfNoEntry: false }) => Stats | undefined) =>
  stat(path, { throwIfNoEntry: false })

/** The client asks for keys derived from its own; only the session itself is stored. */
function checkSdkKey(key: string): void {
  const suffix = key.startsWith(SESSION_KEY) && key.slice(SESSION_KEY.length)
  if (
    suffix === false ||
    !/^(-user|-code-verifier|-flows-code-verifier|-flow-[0-9a-f]{32}-code-verifier)?$/.test(suffix)
  ) {
    throw new Error('Invalid account storage key')
  }
}
