import path from 'node:path'

import { toFileUrl } from '@shared/data/file'
import { type MessageData, type MessagePart, readZentriMeta } from '@shared/data/message'
import { mapChanged } from '@shared/utils/mapChanged'

import { application } from '../../core/application'

/**
 * Messages keep the addresses of their files. Those that the application holds lie in the data folder, which may have
 * been elsewhere when the message was written, even on another computer.
 */
export function withKeptFiles(data: MessageData): MessageData {
  const parts = mapChanged(data.parts, withKeptFile)
  return parts === data.parts ? data : { ...data, parts }
}

function withKeptFile(part: MessagePart): MessagePart {
  if (part.type !== 'file' || !part.url.startsWith('file:')) return part
  const id = readZentriMeta(part)?.fileEntryId
  const name = part.url.slice(part.url.lastIndexOf('/') + 1)
  // Others lie where the person has them.
  if (!id || (name !== id && !name.startsWith(`${id}.`))) return part
  const url = toFileUrl(path.join(application.getPath('feature.files.data'), decodeURIComponent(name)))
  return url === part.url ? part : { ...part, url }
}
