import { type AbsoluteFilePath, isReadableDocument, type PhysicalFileMetadata } from '@shared/data/file'
import type { ComponentType } from 'react'

import { getFilePreviewExtension, normalizeExt } from './paths'

/** "artifact" is what a model has written: shown as it is meant to be seen, without its source. */
export type FilePreviewType = 'file' | 'artifact'

export interface FilePreviewPluginProps {
  filePath: AbsoluteFilePath
  fileName: string
  metadata: Extract<PhysicalFileMetadata, { kind: 'file' }>
  /** Another one means: read the file again. */
  refreshKey: number
  type: FilePreviewType
}

export interface FilePreviewPlugin {
  id: string
  /** In lower case, without the dot. */
  extensions: readonly string[]
  /** It shows the text of a file, and only if it is one. */
  needsText?: true
  load: () => Promise<{ default: ComponentType<FilePreviewPluginProps> }>
}

interface FilePreviewRegistry {
  extensionPlugins: ReadonlyMap<string, FilePreviewPlugin>
}

export function createFilePreviewRegistry({
  extensionPlugins,
}: {
  extensionPlugins: readonly FilePreviewPlugin[]
}): FilePreviewRegistry {
  const byExtension = new Map<string, FilePreviewPlugin>()
  for (const plugin of extensionPlugins) {
    for (const extension of plugin.extensions) {
      if (normalizeExt(extension) !== extension) {
        throw new Error(`Invalid file preview extension: ${extension}`)
      }
      if (byExtension.has(extension)) throw new Error(`Duplicate file preview extension: ${extension}`)
      byExtension.set(extension, plugin)
    }
  }
  return { extensionPlugins: byExtension }
}

const resolveExtensionPlugin = (
  path: string,
  { extensionPlugins }: FilePreviewRegistry,
): FilePreviewPlugin | undefined => extensionPlugins.get(getFilePreviewExtension(path))

/** For text files that nobody else claims. */
const textFilePreviewPlugin: FilePreviewPlugin = {
  id: 'text',
  extensions: [],
  needsText: true,
  load: () => import('./text/TextFilePreview'),
}

/** Everything that has a view of its own; add a line to show another kind of file. */
const filePreviewRegistry = createFilePreviewRegistry({
  extensionPlugins: [
    {
      id: 'html',
      extensions: ['html', 'htm', 'xhtml'],
      needsText: true,
      load: () => import('./source/HtmlFilePreview'),
    },
    {
      id: 'markdown',
      extensions: ['md', 'markdown', 'mdown', 'mkd', 'mkdn', 'mdx'],
      needsText: true,
      load: () => import('./source/MarkdownFilePreview'),
    },
    {
      id: 'image',
      extensions: ['png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp', 'avif', 'ico', 'svg'],
      load: () => import('./image/ImageFilePreview'),
    },
    { id: 'pdf', extensions: ['pdf'], load: () => import('./pdf/PdfFilePreview') },
    { id: 'word', extensions: ['docx'], load: () => import('./office/WordFilePreview') },
    { id: 'power-point', extensions: ['pptx'], load: () => import('./slides/PowerPointFilePreview') },
  ],
})

/** What shows a file; nothing where we can't. */
export function choosePlugin(
  path: string,
  { type }: FilePreviewPluginProps['metadata'],
): FilePreviewPlugin | undefined {
  const own = resolveExtensionPlugin(path, filePreviewRegistry)
  // An .rtf file is a text of codes in which nobody finds the words.
  if (!own && isReadableDocument(getFilePreviewExtension(path))) return undefined
  const plugin = own ?? textFilePreviewPlugin
  return plugin.needsText && type !== 'text' ? undefined : plugin
}
