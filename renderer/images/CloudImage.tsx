import { useRef, useState } from 'react'
import { t } from '#shared/language/translate.ts'
import type { Image } from '#shared/records/image.ts'
import { useNear } from '../ui/use-near.ts'
import { useRead } from '../ui/use-read.ts'
import './images.css'

interface CloudImageProps {
  image: Image
  /** Shows the large copy, read at once. By default, shows the thumbnail, read once it is near the viewport. */
  expanded?: boolean
  onOpen?: () => void
}

/** An uploaded picture. Its frame has the picture's proportions from the start, so the layout doesn't change later. */
export function CloudImage({ image, expanded = false, onOpen }: CloudImageProps) {
  const { id, storageAttempt, name, mime, width, height } = image
  const frame = useRef<HTMLDivElement>(null)
  const near = useNear(frame, expanded)
  const [attempt, setAttempt] = useState(0)
  // For a GIF the original, since the copies aren't animated.
  const large = mime === 'image/gif' ? 'original' : 'display'
  const variant = expanded ? large : 'thumb'
  const read = useRead(() => orvanel.images.read(id, variant), [id, storageAttempt, variant, attempt], {
    enabled: near,
  })

  const settled = near && !read.loading
  const src = settled && !read.error ? read.value : null
  const picture = src ? (
    <img src={src} alt={name} draggable={false} decoding="async" onError={() => read.setValue(() => null)} />
  ) : (
    <span>{t('veskBoard.loadingImage')}</span>
  )

  function content() {
    if (settled && !src) {
      return <LoadFailure reason={read.error} onRetry={() => setAttempt(attempt + 1)} />
    }
    if (!onOpen) return picture
    return (
      <button
        type="button"
        className="picture-open"
        aria-label={t('veskBoard.preview2', { label: name })}
        onClick={onOpen}
      >
        {picture}
      </button>
    )
  }

  return (
    <div
      ref={frame}
      className={`picture-frame ${src ? 'is-loaded' : ''}`}
      style={{ aspectRatio: `${width} / ${height}` }}
    >
      {content()}
    </div>
  )
}

const LoadFailure = ({ reason, onRetry }: { reason: string; onRetry: () => void }) => (
  <>
    <p>{t('images.loadFailed')}</p>
    <button type="button" className="link" title={reason || t('images.loadFailed')} onClick={onRetry}>
      {t('images.retry')}
    </button>
  </>
)
