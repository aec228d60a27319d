import { calls } from '#main/ipc/channel.ts'
import type { TagService } from './tag-service.ts'

export const tagChannels = ({ tags }: { tags: TagService }) => ({
  tags: {
    list: calls(tags, 'list'),
    usage: calls(tags, 'usage'),
    rename: calls(tags, 'rename', { changes: ['tags'] }),
    remove: calls(tags, 'remove', { changes: ['tags'] }),
  },
})
