import { type AuthConfig, validateAuthConfig } from '#main/account/configuration.ts'

/** Settings that are built into a release, and can't be changed after it is installed. */
export interface ReleaseSettings {
  signIn: AuthConfig
  /** The address of the folder where the installers and their `latest*.yml` are published. */
  feed: string
  /** Whether there is a certificate. An app without one gets no updates. */
  signed: boolean
}

const ADDRESSES = ['ORVANEL_SUPABASE_URL', 'ORVANEL_POWERSYNC_URL', 'ORVANEL_API_URL', 'ORVANEL_RELEASE_FEED']
const KEY = 'ORVANEL_SUPABASE_PUBLISHABLE_KEY'

/** Throws one line that names the missing or wrong setting: a release with bad settings couldn't even update itself. */
export function readReleaseSettings(
  env: Record<string, string | undefined>,
  system: 'mac' | 'win',
): ReleaseSettings {
  const missing = [...ADDRESSES, KEY].filter(name => !env[name])
  if (missing.length) throw new Error(`A release needs ${missing.join(', ')}, in the environment or in .env.`)
  for (const name of ADDRESSES) {
    if (URL.parse(env[name]!)?.protocol !== 'https:') throw new Error(`${name} must be an https address.`)
  }
  if (!/^sb_publishable_[\w-]{31}$/.test(env[KEY]!)) {
    throw new Error(`${KEY} must be a publishable key: everyone who has the app can read it.`)
  }
  try {
    const signIn = validateAuthConfig({
      url: env.ORVANEL_SUPABASE_URL!,
      publishableKey: env[KEY]!,
      powersyncUrl: env.ORVANEL_POWERSYNC_URL!,
      apiUrl: env.ORVANEL_API_URL!,
    })!
    return { signIn, feed: env.ORVANEL_RELEASE_FEED!, signed: hasCertificate(env, system) }
  } catch {
    throw new Error(`${ADDRESSES.slice(0, 3).join(', ')} must be origins, without a path or a user name.`)
  }
}

/** Uses electron-builder's own variables. */
const hasCertificate = (env: Record<string, string | undefined>, system: 'mac' | 'win'): boolean =>
  !!(env.CSC_LINK || (system === 'mac' ? env.CSC_NAME : env.WIN_CSC_LINK))
