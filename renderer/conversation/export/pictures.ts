import { toFileUrl } from '@shared/data/file'
import type { MessagePart } from '@shared/data/message'

import { isGeneratedImagePart } from '@renderer/components/message/parts/kinds'
import { isMcpToolResult } from '@renderer/components/message/tools/outputMetadata'
import { storeImage } from '@renderer/components/rich-editor/images/storeImage'
import { ipcApi } from '@renderer/services/ipcApi'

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

/** The pictures of an answer in Markdown, as notes refer to theirs; those whose files are gone are left out. */
export async function writePictures(
  parts: readonly MessagePart[],
): Promise<ReadonlyMap<MessagePart, string>> {
  const found = parts.map((part) => [part, picturesOf(part)] as const).filter(([, { length }]) => length > 0)
  const ids = found.flatMap(([, pictures]) => pictures.flatMap(({ id }) => id ?? []))
  const paths = ids.length > 0 ? await ipcApi.request('file.batch_get_physical_paths', { ids }) : {}
  return new Map(
    found.map(([part, pictures]) => [
      part,
      pictures
        .flatMap(({ name, id, url = id && paths[id] && toFileUrl(paths[id]) }) =>
          url ? `![${name.replaceAll(/[[\]\\]/g, '\\$&')}](<${url}>)` : [],
        )
        .join('\n\n'),
    ]),
  )
}

const WITHIN_TEXT = /(?<=\]\(<)data:image\/[^>]+(?=>\)$)/gm

/** Notes are stored at every letter, so pictures that lie in the text itself become files. */
export async function keepPictures(markdown: string): Promise<string> {
  const kept = new Map<string, string>()
  for (const address of new Set(markdown.match(WITHIN_TEXT))) {
    const picture = await (await fetch(address)).blob()
    const { src } = await storeImage(new File([picture], 'picture', { type: picture.type }), 'Picture')
    kept.set(address, src)
  }
  return markdown.replaceAll(WITHIN_TEXT, (address) => kept.get(address)!)
}
