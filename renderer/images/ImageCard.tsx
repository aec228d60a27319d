import { t } from '#shared/language/translate.ts'
import type { ResourceView } from '#shared/records/workspace.ts'
import { Notice } from '../ui/Notice.tsx'
import { useRead } from '../ui/use-read.ts'
import { useWrite } from '../ui/use-write.ts'
import './images.css'

export interface ImageCardProps {
  workspaceId: string
  resource: ResourceView
  /** By default, a click opens the file in its default app. */
  onOpen?: () => void
  /** Shows it large, with buttons to open it in its app and in a floating window. */
  expanded?: boolean
}

/** A picture file of a vesk. Resets when the resource's file changes. */
export function ImageCard(props: ImageCardProps) {
  const { id, target, localTarget, boundHere } = props.resource
  return (
    <FilePicture key={JSON.stringify([props.workspaceId, id, target, localTarget, boundHere])} {...props} />
  )
}

function FilePicture({ workspaceId, resource: { id, label }, onOpen, expanded = false }: ImageCardProps) {
  const { error, write, fail } = useWrite()
  const preview = useRead(() => orvanel.board.preview(workspaceId, id), [], { onError: fail })

  const openSource = () =>
    write(async () => {
      const opened = await orvanel.workspaces.openResource(workspaceId, id)
      if (!opened.ok) throw new Error(opened.error || t('veskBoard.couldNotOpenTheImage'))
    })
  const float = () => write(() => orvanel.floating.open({ kind: 'image', workspaceId, resourceId: id }))

  const picture = preview.value ? (
    <img src={preview.value} alt={label} draggable={false} onError={() => preview.setValue(null)} />
  ) : (
    <span className="picture-frame">
      {t(preview.loading ? 'veskBoard.loadingImage' : 'veskBoard.checkTheImageFile')}
    </span>
  )
  return (
    <div className="file-picture">
      {expanded ? (
        <>
          {picture}
          <div className="picture-actions">
            <button type="button" className="btn l" onClick={openSource}>
              {t('common.openSource')}
            </button>
            <button type="button" className="btn l" onClick={float}>
              {t('common.float')}
            </button>
          </div>
        </>
      ) : (
        <button
          type="button"
          className="picture-open"
          title={label}
          aria-label={`${label} ${t(onOpen ? 'veskBoard.preview' : 'common.openSource')}`}
          onClick={onOpen ?? openSource}
        >
          {picture}
        </button>
      )}
      {error && <Notice wrong>{error}</Notice>}
    </div>
  )
}
