import { extname } from 'node:path'
import type { Image, ImageMime } from '#shared/records/image.ts'

const EXTENSIONS: Record<ImageMime, string[]> = {
  'image/png': ['.png'],
  'image/jpeg': ['.jpg', '.jpeg'],
  'image/gif': ['.gif'],
  'image/webp': ['.webp'],
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: Windows forbids them.
const FORBIDDEN_ON_WINDOWS = /[\u0000-\u001f<>:"|?*]/g
/** Names of devices, also with an extension. */
const DEVICE = /^(?:con|prn|aux|nul|com[\d¹²³]|lpt[\d¹²³]) *(?:\.|$)/i

/**
 * The name to propose for an original. A pasted picture's name has no extension. A synced name must not change the
 * dialog's folder, and may come from a system that allows more characters.
 */
export function fileName(
  { name, mime }: Pick<Image, 'name' | 'mime'>,
  platform: NodeJS.Platform = process.platform,
): string {
  let plain = name.replace(/[/\\]/g, '_')
  if (platform === 'win32') plain = plain.replace(FORBIDDEN_ON_WINDOWS, '_').replace(DEVICE, '_$&')
  return EXTENSIONS[mime].includes(extname(plain).toLowerCase()) ? plain : plain + EXTENSIONS[mime][0]
}
