import { z } from 'zod'

import { codeLanguages } from './codeLanguages'

export const FILE_TYPE = {
  IMAGE: 'image',
  VIDEO: 'video',
  AUDIO: 'audio',
  TEXT: 'text',
  DOCUMENT: 'document',
  OTHER: 'other',
} as const
export const FileTypeSchema = z.enum(FILE_TYPE)
export type FileType = z.infer<typeof FileTypeSchema>

const list = (extensions: string) => extensions.split(' ')

export const imageExts = list('.jpg .jpeg .png .gif .bmp .webp')
export const videoExts = list('.mp4 .avi .mov .wmv .flv .mkv')
export const audioExts = list('.mp3 .wav .ogg .flac .aac')
export const documentExts = list('.pdf .doc .docx .pptx .xlsx .xls .odt .odp .ods')
/** Documents whose text can be read; more than the extensions that count as documents. */
export const readableDocumentExts = list('.pdf .doc .docx .pptx .xlsx .xls .odt .odp .ods .rtf .epub .eml')
export const archiveExts = list('.zip .rar .7z .tar .gz .tgz .bz2 .xz')

/** Extensions of files that a knowledge base accepts. */
export const knowledgeSupportedFileExts = list(
  '.txt .markdown .md .mdx .pdf .html .htm .xlsx .xls .docx .csv .doc .pptx .ppt .odt .ods .odp .rtf .epub .draftsexport',
)
/** Those of them that a document processor can convert first. */
export const knowledgeFileProcessingExts = list('.pdf .doc .docx .pptx .xlsx .xls')

const customTextExts: ReadonlyMap<string, readonly string[]> = new Map([
  ['language', list('.R .ets .uniswap .usf .ush')],
  ['template', list('.vm')],
  [
    'config',
    list(
      '.babelrc .bashrc .browserslistrc .conf .config .dockerignore .eslintignore .eslintrc .fishrc .htaccess ' +
        '.npmignore .npmrc .prettierignore .prettierrc .rc .robots .yarnrc .zshrc',
    ),
  ],
  ['document', list('.authors .changelog .license .nfo .readme .text')],
  ['data', list('.atom .ldif .map .ndjson')],
  ['build', list('.bazel .build .pom')],
  ['database', list('.dml .psql')],
  ['web', list('.openapi .swagger')],
  ['version', list('.bzrignore .gitattributes .githistory .hgignore .svnignore')],
  ['subtitle', list('.ass .sub')],
  ['log', list('.log .rpt')],
  ['eda', list('.cir .def .edif .il .ils .lef .net .scs .sdf .spi')],
])

const codeLangExts = [...new Set(Object.values(codeLanguages).flatMap((language) => language.extensions))]
export const textExts = [...new Set([...[...customTextExts.values()].flat(), ...codeLangExts])]

const EXTENSIONS_BY_TYPE: readonly [FileType, readonly string[]][] = [
  [FILE_TYPE.IMAGE, imageExts],
  [FILE_TYPE.VIDEO, videoExts],
  [FILE_TYPE.AUDIO, audioExts],
  [FILE_TYPE.TEXT, textExts],
  [FILE_TYPE.DOCUMENT, documentExts],
]
const typeByExtension = new Map(
  EXTENSIONS_BY_TYPE.flatMap(([type, extensions]) => extensions.map((ext) => [bareExtension(ext), type])),
)

/** Type of a file by its extension, with or without the dot, in any letter case; "other" for unknown extensions. */
export const getFileTypeByExt = (ext: string): FileType =>
  typeByExtension.get(bareExtension(ext)) ?? FILE_TYPE.OTHER

/** Whether the text of a document can be read, by its extension, with or without the dot, in any letter case. */
export const isReadableDocument = (ext: string): boolean =>
  readableDocumentExts.includes(`.${bareExtension(ext)}`)

/** Extensions of a type, in lower case and without the dot; none for "other", which is everything else. */
export const getExtensionsOfType = (type: FileType): string[] =>
  [...typeByExtension].filter(([, own]) => own === type).map(([ext]) => ext)
export const knownExtensions: readonly string[] = [...typeByExtension.keys()]

function bareExtension(ext: string): string {
  return ext.replace(/^\./, '').toLowerCase()
}
