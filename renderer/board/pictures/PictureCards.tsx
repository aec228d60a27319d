import { imageResource } from '#shared/images/picture-file.ts'
import { openable, type ResourceView, type WorkspaceView } from '#shared/records/workspace.ts'
import { CloudImage } from '../../images/CloudImage.tsx'
import { ImageCard } from '../../images/ImageCard.tsx'
import { useBoard, useBoardState } from '../board-context.ts'
import { byId } from '../by-id.ts'
import { TagChips } from '../TagChips.tsx'
import { usePictureActions } from './picture-context.ts'

/** The card of an uploaded picture. */
export function CloudPictureCard({ id }: { id: string }) {
  const { model } = useBoard()
  const { openPreview } = usePictureActions()
  const image = useBoardState(model, state => byId(state.images, id))
  if (!image) return null
  return (
    <figure className="photo">
      <CloudImage image={image} onOpen={() => openPreview(id)} />
      <figcaption>
        <span className="cut">{image.name}</span>
        <TagChips tagIds={image.tagIds} />
      </figcaption>
    </figure>
  )
}

/** The card of a picture file on the user's disk. */
export function FilePictureCard({ id }: { id: string }) {
  const { workspace } = useBoard()
  const { openPreview } = usePictureActions()
  const resource = pictureFile(workspace, id)
  if (!resource) return null
  return (
    <figure className="photo">
      <ImageCard workspaceId={workspace.id} resource={resource} onOpen={() => openPreview(id)} />
      <figcaption>
        <span className="cut">{resource.label}</span>
      </figcaption>
    </figure>
  )
}

/** The resource, if the file that it names on this device is a picture. */
export function pictureFile({ resources }: WorkspaceView, id: string): ResourceView | undefined {
  const resource = byId(resources, id)
  return resource && imageResource(openable(resource)) ? resource : undefined
}
