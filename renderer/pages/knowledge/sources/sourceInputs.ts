import { AbsoluteFilePathSchema, knowledgeSupportedFileExts } from '@shared/data/file'
import type { KnowledgeAddItemInput } from '@shared/data/knowledge'

import { toPlainAddress } from '@renderer/services/webAddress'

export const isSupportedKnowledgeFile = (name: string): boolean =>
  knowledgeSupportedFileExts.some((extension) => name.toLowerCase().endsWith(extension))

/** As a file dialog wants them. */
export const knowledgeFilePickerExtensions = knowledgeSupportedFileExts.map((extension) => extension.slice(1))

function toAbsolutePath(path: string, displayName: string) {
  const source = path.trim()
  if (!source) throw new Error(`Failed to resolve a local path for "${displayName}"`)
  const { success, data } = AbsoluteFilePathSchema.safeParse(source)
  if (!success) throw new Error(`Failed to resolve an absolute local path for "${displayName}"`)
  return data
}

export function toFileInput(path: string, displayName = path): KnowledgeAddItemInput {
  const absolute = toAbsolutePath(path, displayName)
  return { type: 'file', data: { source: absolute, path: absolute } }
}

export const toDirectoryInput = (path: string): KnowledgeAddItemInput => ({
  type: 'directory',
  data: { source: toAbsolutePath(path, path) },
})

/** The addresses of a text, one behind the other; nothing when one of them is none. "example.com" is one, too. */
export function toUrlInputs(text: string): KnowledgeAddItemInput[] | undefined {
  const urls = text
    .split(/\s+|[,，;；、](?=https?[:：])/i)
    .filter(Boolean)
    .map((word) => toPlainAddress(word))
    .map((word) => URL.parse(word.includes('://') ? word : `https://${word}`))
  const isPage = (url: URL | null) =>
    url !== null && /^https?:$/.test(url.protocol) && /\.|^localhost$|:/.test(url.hostname)
  if (urls.length === 0 || !urls.every(isPage)) return undefined
  return urls.map((url) => ({ type: 'url', data: { source: url!.href, url: url!.href } }))
}
