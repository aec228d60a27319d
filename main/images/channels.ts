import { calls } from '#main/ipc/channel.ts'
import type { TagService } from '#main/tags/tag-service.ts'
import type { TableName } from '#shared/records/tables.ts'
import type { DesktopImages } from './desktop-images.ts'

export interface ImageChannelDeps {
  images: DesktopImages
  tags: TagService
}

const IMAGES: TableName[] = ['images', 'vesk_cards']

export const imageChannels = ({ images, tags }: ImageChannelDeps) => ({
  images: {
    list: calls(images, 'list'),
    add: calls(images, 'add', { changes: IMAGES, foreground: true }),
    retry: calls(images, 'retry', { changes: IMAGES, foreground: true }),
    discard: calls(images, 'discard', { whileLeaving: true }),
    cancelUploads: calls(images, 'cancelUploads', { whileLeaving: true, mainWindowOnly: true }),
    read: calls(images, 'read'),
    saveOriginal: calls(images, 'saveOriginal', { foreground: true }),
    bin: calls(images, 'bin', { changes: IMAGES }),
    trashed: calls(images, 'trashed'),
    restore: calls(images, 'restore', { changes: IMAGES }),
    purge: calls(images, 'purge', { changes: IMAGES, foreground: true }),
    usage: calls(images, 'usage'),
    setTags: calls(tags, 'setImage', { changes: ['tags', 'images'] }),
  },
})
