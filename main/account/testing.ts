import type { Sealing } from './storage.ts'

/** A fake encryption for tests, which shows whether a file was written unencrypted. */
export const testSealing: Sealing = {
  isEncryptionAvailable: () => true,
  encryptString: text => Buffer.from(text).map(byte => byte ^ 0x5a) as Buffer,
  decryptString: sealed => Buffer.from(sealed.map(byte => byte ^ 0x5a)).toString(),
}
