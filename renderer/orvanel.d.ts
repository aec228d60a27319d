import type { OrvanelApi } from '#window-api/api.ts'

declare global {
  /** The API of the main process, which `window-api/` adds to every page. */
  const orvanel: OrvanelApi
}
