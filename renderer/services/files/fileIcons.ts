import { nameOfPath } from '@shared/utils/nameOfPath'

const DEFAULT_ICON = 'file'

const words = (text: string) => text.split(' ')
const spread = (icons: Readonly<Record<string, string>>) =>
  new Map(Object.entries(icons).flatMap(([icon, names]) => words(names).map((name) => [name, icon] as const)))

/** Glyphs of the application's icon set, by whole names … */
const iconByName = spread({
  'file-cog': 'dockerfile makefile .gitignore .gitattributes .editorconfig .npmrc .env',
  'file-text': 'readme license changelog authors',
})
/** … and by extensions; two parts, such as "tar.gz", go before one. */
const iconByExtension = spread({
  'file-image': 'png jpg jpeg gif bmp webp avif ico svg heic tif tiff',
  'file-play': 'mp4 avi mov wmv flv mkv webm',
  'file-music': 'mp3 wav ogg flac aac m4a opus',
  'file-archive': 'zip rar 7z tar gz tgz bz2 xz tar.gz tar.bz2 tar.xz',
  'file-spreadsheet': 'xls xlsx ods csv tsv',
  presentation: 'ppt pptx odp key',
  'file-text': 'pdf doc docx odt rtf txt md markdown mdx epub tex log text',
  'file-braces': 'json json5 jsonc jsonl yaml yml toml',
  'file-cog': 'ini cfg conf config env properties',
  'file-terminal': 'sh bash zsh fish ps1 bat cmd',
  'file-type': 'ttf otf woff woff2',
  database: 'db sqlite sqlite3 sql',
  'file-code':
    'html htm xhtml xml css scss less js mjs cjs jsx ts mts cts tsx vue svelte py rb php java kt kts scala go rs c h ' +
    'cc cpp hpp cs fs swift m mm dart lua pl r jl hs ex exs erl clj lisp asm zig nim graphql proto',
})

/** The glyph that a file is known by. Takes a path or a name. */
export function getFileIconName(filePath: string | undefined): string {
  const name = nameOfPath(filePath ?? '')
  const lower = name.toLowerCase()
  const parts = lower.split('.')
  return (
    iconByName.get(name) ??
    iconByName.get(lower) ??
    (parts.length > 2 ? iconByExtension.get(parts.slice(-2).join('.')) : undefined) ??
    iconByExtension.get(parts.at(-1)!) ??
    DEFAULT_ICON
  )
}
