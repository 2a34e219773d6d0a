import {
  DatabaseIcon,
  FileArchiveIcon,
  FileBracesIcon,
  FileCodeIcon,
  FileCogIcon,
  FileIcon as PlainFileIcon,
  FileImageIcon,
  FileMusicIcon,
  FilePlayIcon,
  FileSpreadsheetIcon,
  FileTerminalIcon,
  FileTextIcon,
  FileTypeIcon,
  type LucideProps,
  PresentationIcon,
} from 'lucide-react'
import { createElement } from 'react'

import { getFileIconName } from '@renderer/services/files/fileIcons'

const GLYPHS = {
  database: DatabaseIcon,
  file: PlainFileIcon,
  'file-archive': FileArchiveIcon,
  'file-braces': FileBracesIcon,
  'file-code': FileCodeIcon,
  'file-cog': FileCogIcon,
  'file-image': FileImageIcon,
  'file-music': FileMusicIcon,
  'file-play': FilePlayIcon,
  'file-spreadsheet': FileSpreadsheetIcon,
  'file-terminal': FileTerminalIcon,
  'file-text': FileTextIcon,
  'file-type': FileTypeIcon,
  presentation: PresentationIcon,
}

/** The glyph of a file, by its name. */
export const FileIcon = ({ name, ...rest }: LucideProps & { name: string }) =>
  createElement(GLYPHS[getFileIconName(name) as keyof typeof GLYPHS], {
    size: 16,
    'aria-hidden': true,
    ...rest,
  })
