import type { BrowserAgent, BrowserWindows } from '#main/openers/desktop.ts'
import { type Resource, targetHere } from '#shared/records/workspace.ts'
import type { BrowserBridge, ProfileName } from './bridge.ts'
import { CHROMIUM_BUNDLES, chromeProfileOf, chromiumIdOf, isChromium, readProfiles } from './profiles.ts'

/** Minimises the browser profiles that don't belong to a vesk, and brings its own to the front. */
export class ChromeAgent implements BrowserAgent, BrowserWindows {
  private readonly bridge: BrowserBridge
  private readonly profilesOf: (browser: string) => { dir: string }[]

  constructor(bridge: BrowserBridge, profilesOf: (browser: string) => { dir: string }[] = readProfiles) {
    this.bridge = bridge
    this.profilesOf = profilesOf
  }

  async foldOthers(resources: readonly Resource[]): Promise<void> {
    const profiles = resources.filter(isChromium).map(chromeProfileOf)
    // A browser resource without a profile may open any of them.
    if (profiles.includes(null)) return
    await this.bridge.foldAllBut(profiles as ProfileName[])
  }

  async unfold(resource: Resource): Promise<boolean> {
    const profile = chromeProfileOf(resource)
    if (!profile) return false
    if (this.isUnmistakable(resource, profile) && (await this.bridge.unfoldProfile(profile))) return true
    if (!this.bridge.isConnected(profile)) this.bridge.expectProfile(profile)
    return false
  }

  /** Only Edge identifies itself to the bridge: other browsers may have profile folders of the same name. */
  private isUnmistakable(resource: Resource, { label, edge }: ProfileName): boolean {
    if (edge) return true
    const own = chromiumIdOf(targetHere(resource).target)
    return !CHROMIUM_BUNDLES.some(
      browser =>
        browser !== own &&
        browser !== 'com.microsoft.edgemac' &&
        this.profilesOf(browser).some(({ dir }) => dir === label),
    )
  }
}
