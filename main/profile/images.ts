import { basename } from 'node:path'
import type { ProfilePaths } from '#main/account/profile-paths.ts'
import { DesktopImages, type DesktopImagesDeps } from '#main/images/desktop-images.ts'
import { chooseSavePath } from '#main/openers/pickers.ts'
import type { ProfileSurroundings } from '#main/profile/services.ts'
import { t } from '#shared/language/translate.ts'

/** The picture store of a profile; the profile's folder is named after its account. */
export const buildImages = (
  { directory, account }: ProfilePaths,
  app: ProfileSurroundings,
  deps: Pick<DesktopImagesDeps, 'db' | 'cards' | 'clock'>,
): DesktopImages =>
  new DesktopImages({
    ...deps,
    account: app.account,
    owner: account ? basename(directory) : undefined,
    origin: app.config?.apiUrl,
    directory,
    savePath: name => chooseSavePath(app.getWindow(), { title: t('images.saveOriginal'), defaultPath: name }),
  })
