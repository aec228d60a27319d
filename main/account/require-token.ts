import { type RefusalName, refusal } from '#shared/language/refusal.ts'
import type { AccountManager } from './account-manager.ts'

/**
 * The account's token, or a refusal. A signed-in account lacks one while it can't be renewed; signing in
 * wouldn't help then.
 */
export async function requireToken(
  account: Pick<AccountManager, 'status' | 'accessToken'> | null,
  signInAgain: RefusalName,
): Promise<string> {
  const token = await account?.accessToken()
  if (token) return token
  throw refusal(account?.status().state === 'signed-in' ? 'couldNotReachOrvanel' : signInAgain)
}
