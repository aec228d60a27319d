import type { OrvanelApi } from '#window-api/api.ts'

declare global {
  /** The way to the main process; `window-api/` puts it into every page. */
  const orvanel: OrvanelApi
}
