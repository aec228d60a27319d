import { refusalText } from '#shared/language/refusal.ts'
import { translate } from '#shared/language/translate.ts'
import { readUsage, type ServerAnswer } from './image-server.ts'

/** Why the server didn't store a picture of `needed` bytes. */
export function uploadFailure({ status, data }: ServerAnswer, needed: number, now: Date): string {
  if (status === 410) return refusalText('imageGone')
  if (status === 409) return refusalText(data.reason === 'uploading' ? 'imageUploading' : 'imageMismatch')

  const usage = status === 413 && readUsage(data)
  if (usage) {
    const available = Math.max(0, usage.quota - usage.used - usage.reserved)
    return refusalText('imageQuota', { required: mib(needed), available: mib(available) })
  }
  if (status === 429 && Number.isFinite(data.retryAfterSeconds)) {
    const until = new Date(now.getTime() + Math.max(0, Number(data.retryAfterSeconds)) * 1000)
    return translate('ko', 'images.rateLimited', { time: until.toTimeString().slice(0, 8) })
  }
  if (data.reason === 'cleanup_unavailable') return refusalText('imageCleanup')
  return refusalText(status === 400 ? 'imageBadRequest' : 'imageRetry')
}

const mib = (bytes: number) => (bytes / 1024 ** 2).toFixed(1)
