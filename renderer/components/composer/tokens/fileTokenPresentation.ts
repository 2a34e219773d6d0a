import {
  AbsoluteFilePathSchema,
  type FileType,
  fileUrlToPath,
  isReadableDocument,
  toFileUrl,
} from '@shared/data/file'
import {
  FileArchiveIcon,
  FileAudioIcon,
  FileCodeIcon,
  FileIcon,
  FileImageIcon,
  FileSpreadsheetIcon,
  FileTextIcon,
  FileVideoIcon,
  type LucideIcon,
  PresentationIcon,
} from 'lucide-react'

import { toLoadableAddress } from '@renderer/services/fileAddress'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('FileTokens')

export interface FileDescription {
  type?: FileType | string
  ext?: string
  name?: string
  path?: string
}

const PRESETS = {
  image: { icon: FileImageIcon, iconClassName: 'text-violet-500', typeLabel: 'IMAGE' },
  document: { icon: FileTextIcon, iconClassName: 'text-blue-500', typeLabel: 'DOC' },
  pdf: { icon: FileTextIcon, iconClassName: 'text-red-500', typeLabel: 'PDF' },
  sheet: { icon: FileSpreadsheetIcon, iconClassName: 'text-green-600', typeLabel: 'SHEET' },
  slides: { icon: PresentationIcon, iconClassName: 'text-orange-500', typeLabel: 'SLIDES' },
  code: { icon: FileCodeIcon, iconClassName: 'text-cyan-600', typeLabel: 'CODE' },
  audio: { icon: FileAudioIcon, iconClassName: 'text-pink-500', typeLabel: 'AUDIO' },
  video: { icon: FileVideoIcon, iconClassName: 'text-rose-500', typeLabel: 'VIDEO' },
  archive: { icon: FileArchiveIcon, iconClassName: 'text-amber-600', typeLabel: 'ARCHIVE' },
  text: { icon: FileTextIcon, iconClassName: 'text-icon', typeLabel: 'TEXT' },
  fallback: { icon: FileIcon, iconClassName: 'text-icon', typeLabel: 'FILE' },
} satisfies Record<string, { icon: LucideIcon; iconClassName: string; typeLabel: string }>

type FileTokenVariant = keyof typeof PRESETS

const VARIANTS = new Map<string, FileTokenVariant>(
  (
    [
      ['pdf', 'pdf'],
      ['sheet', 'xls xlsx xlsm csv tsv ods numbers'],
      ['slides', 'ppt pptx odp key'],
      [
        'code',
        'js jsx ts tsx py rb go rs java kt swift c h cpp hpp cs php sh sql html css json yaml yml toml xml vue',
      ],
      ['audio', 'mp3 wav flac ogg m4a aac opus'],
      ['video', 'mp4 mov avi mkv webm m4v'],
      ['archive', 'zip tar gz tgz bz2 xz 7z rar'],
    ] as const
  ).flatMap(([variant, extensions]) => extensions.split(' ').map((ext) => [ext, variant] as const)),
)

/** Without its dot, in lower case; from the label where the file has none. */
function extensionOf({ ext, name }: FileDescription, fallbackLabel = ''): string {
  const source = ext || /\.[^./\\\s]+$/.exec(name || fallbackLabel)?.[0] || ''
  return source.replace(/^\./, '').toLowerCase()
}

export function getFileTokenVariant(file: FileDescription, fallbackLabel?: string): FileTokenVariant {
  if (file.type === 'image') return 'image'
  const ext = extensionOf(file, fallbackLabel)
  const known = VARIANTS.get(ext)
  if (known) return known
  if (isReadableDocument(ext)) return 'document'
  return file.type === 'document' || file.type === 'text' ? file.type : 'fallback'
}

export function getFileTokenPresentation(file: FileDescription, fallbackLabel?: string, previewUrl?: string) {
  const variant = getFileTokenVariant(file, fallbackLabel)
  const { typeLabel, ...preset } = PRESETS[variant]
  return {
    variant,
    ...preset,
    typeLabel: extensionOf(file, fallbackLabel).toUpperCase() || typeLabel,
    previewUrl: variant === 'image' ? getFilePreviewUrl(file, previewUrl) : undefined,
  }
}

/** Drawing a list again must not fill the log. */
const warned = new Set<string>()
function warnOnce(message: string, key: string): undefined {
  if (!warned.has(key)) logger.warn(message, { key })
  warned.add(key)
}

/** Where the window can load the picture of an image from. */
export function getFilePreviewUrl(file: FileDescription, previewUrl?: string): string | undefined {
  if (file.type !== 'image') return undefined
  if (previewUrl) {
    const url = URL.parse(previewUrl)
    if (!url) return undefined
    if (url.protocol !== 'file:') return previewUrl
    const path = AbsoluteFilePathSchema.safeParse(fileUrlToPath(previewUrl))
    if (path.success) return toLoadableAddress(toFileUrl(path.data))
    return warnOnce('getFilePreviewUrl: non-absolute path in file: previewUrl', previewUrl)
  }
  if (!file.path) return undefined
  const path = AbsoluteFilePathSchema.safeParse(file.path)
  if (path.success) return toLoadableAddress(toFileUrl(path.data))
  return warnOnce('getFilePreviewUrl: non-absolute/invalid attachment path', file.path)
}
