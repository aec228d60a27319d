import { t } from '#shared/language/translate.ts'
import { canRetry, type ImageUploadQueue, type UploadEntry } from './upload-queue.ts'
import './images.css'

interface UploadCardProps {
  entry: UploadEntry
  queue: Pick<ImageUploadQueue, 'retry' | 'remove'>
}

const STATE_TEXTS = {
  queued: 'images.queued',
  preparing: 'images.preparing',
  uploading: 'images.uploading',
  'pending-sync': 'images.pendingSync',
} as const

/** The placeholder for a picture during its upload. Shows the error if that fails. */
export function UploadCard({ entry, queue }: UploadCardProps) {
  const { key, name, state, error = '', width = 4, height = 3 } = entry
  return (
    <figure className="photo">
      <div className="picture-frame upload" style={{ aspectRatio: `${width} / ${height}` }}>
        <div role="status">
          {state === 'failed' ? (
            <p className="late">{t('images.fileFailed', { name, reason: error })}</p>
          ) : (
            <p>{t(STATE_TEXTS[state])}</p>
          )}
          {state === 'pending-sync' && <p>{error}</p>}
        </div>
        {canRetry(entry) && (
          <div className="picture-actions">
            <button type="button" className="btn" onClick={() => queue.retry(key)}>
              {t('images.retry')}
            </button>
            <button type="button" className="btn bare" onClick={() => queue.remove(key)}>
              {t('images.remove')}
            </button>
          </div>
        )}
      </div>
      <figcaption>
        <span className="cut">{name}</span>
      </figcaption>
    </figure>
  )
}
