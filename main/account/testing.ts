import type { Sealing } from './storage.ts'

/** Seals texts for tests, so that a file which was written in the clear is noticed. */
export const testSealing: Sealing = {
  isEncryptionAvailable: () => true,
  encryptString: text => Buffer.from(text).map(byte => byte ^ 0x5a) as Buffer,
  decryptString: sealed => Buffer.from(sealed.map(byte => byte ^ 0x5a)).toString(),
}
