import { dateKey, twoDigits } from '#shared/dates/date-key.ts'
import { IMAGE_NAME_LENGTH } from '#shared/images/image-checks.ts'
import { t } from '#shared/language/translate.ts'

/** The name under which a picture is stored. A pasted file is always "image.png", so it is named by the time. */
export function imageName(file: Pick<File, 'name'>, now: Date, clipboard = false): string {
  const name = file.name
    .replace(/^.*[/\\]/s, '')
    .replace(/\p{Cc}/gu, '')
    .trim()
    .slice(0, IMAGE_NAME_LENGTH)
    // Truncating may split an emoji, and the server refuses half a surrogate pair.
    .replace(/\p{Cs}/gu, '')
  if (name && !clipboard) return name
  return t('images.pastedName', {
    date: `${dateKey(now)} ${twoDigits(now.getHours())}.${twoDigits(now.getMinutes())}`,
  })
}
