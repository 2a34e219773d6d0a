import { toFileUrl } from '@shared/data/file'
import type { MessagePart } from '@shared/data/message'

import { ipcApi } from '@renderer/services/ipcApi'

import { isGeneratedImagePart } from './parts/kinds'
import { isMcpToolResult } from './tools/outputMetadata'

interface Picture {
  name: string
  /** The kept file, or else the address at which the picture lies. */
  id?: string
  url?: string
}

const KEPT = /(\S[^,]*?) \(([\da-f]{8}-(?:[\da-f]{4}-){3}[\da-f]{12})\)/g

/** What a model has painted in an answer: by a tool, or in its own words. */
function picturesOf(part: MessagePart): Picture[] {
  if (part.type === 'file') {
    const isShown = part.mediaType.startsWith('image/') && /^(?:file|https?|data):/.test(part.url)
    return isShown ? [{ name: part.filename ?? '', url: part.url }] : []
  }
  if (!isGeneratedImagePart(part) || !('output' in part)) return []
  const { output } = part
  if (Array.isArray(output)) return output as Picture[]
  // Agents hear the names and ids of the files, and get the bytes of the pictures beside them.
  const [told] = isMcpToolResult(output) ? output.content : []
  const names = told?.text?.replace(/^[^:]*: /, '') ?? ''
  return Array.from(names.matchAll(KEPT), ([, name, id]) => ({ name: name!, id }))
}

export const isPicture = (part: MessagePart): boolean => picturesOf(part).length > 0

/** Where the pictures of an answer lie, by its parts; those whose files are gone are left out. */
export async function findPictures(
  parts: readonly MessagePart[],
): Promise<ReadonlyMap<MessagePart, readonly { name: string; url: string }[]>> {
  const found = parts.map((part) => [part, picturesOf(part)] as const).filter(([, { length }]) => length > 0)
  const ids = found.flatMap(([, pictures]) => pictures.flatMap(({ id }) => id ?? []))
  const paths = ids.length > 0 ? await ipcApi.request('file.batch_get_physical_paths', { ids }) : {}
  return new Map(
    found.map(([part, pictures]) => [
      part,
      pictures.flatMap(({ name, id, url = id && paths[id] && toFileUrl(paths[id]) }) =>
        url ? { name, url } : [],
      ),
    ]),
  )
}

/** Says in formatted copies where they are kept, for the notes that they are pasted into. */
export const PAINTED_PICTURE = 'data-painted'

export const toMarkdownImage = (name: string, url: string): string =>
  `![${name.replaceAll(/[[\]\\]/g, '\\$&')}](<${url}>)`
