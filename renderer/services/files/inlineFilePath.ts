import { getFileTypeByExt } from '@shared/data/file/fileType'

const SEGMENT = String.raw`[^/\n\r${'`'}"'<>|]+`
const PIECE = String.raw`[^/\\\n\r${'`'}"'<>|]+`

const ABSOLUTE = new RegExp(`^/(?!/)${SEGMENT}(?:/${SEGMENT})+/?$`)
const RELATIVE = new RegExp(String.raw`^\.\.?/${SEGMENT}(?:/${SEGMENT})*/?$`)
const OF_HOME = new RegExp(String.raw`^~[/\\]${PIECE}(?:[/\\]${PIECE})*/?$`)
const OF_WORKSPACE = new RegExp(String.raw`^(?:${SEGMENT}/)+${SEGMENT}\.[^/${'`'}"'<>|.]+$`)
/** "cart.js:4". Behind other names the number is a port. */
const LINE_OF_FILE = /^[\w@.-]+(\.\w+)(?::\d+){1,2}$/

let home = ''

/** Tells once what "~" stands for. */
export function setInlineFilePathHomePath(homePath: string | undefined): void {
  home = (homePath ?? '').trim().replace(/[/\\]+$/, '')
}

/** Without the marks around a path in a sentence, and without the line that tools append: "(`a/b.ts:12`)," is "a/b.ts". */
export const normalizeInlineFilePath = (value: string): string =>
  value
    .trim()
    .replace(/^[`("'[]+/, '')
    .replace(/[`)"'\],.;:!?]+$/, '')
    .replace(/(?::\d+){1,2}$/, '')

export function resolveInlineFilePath(value: string): string {
  const path = normalizeInlineFilePath(value)
  return home && /^~[/\\]/.test(path) ? home + path.slice(1) : path
}

/** Whether a short text in a message names a file. A bare name doesn't, unless with a line: too many words look like one. */
export function isInlineFilePath(value: string): boolean {
  const path = normalizeInlineFilePath(value)
  const [, extension] = LINE_OF_FILE.exec(value) ?? []
  if (extension && getFileTypeByExt(extension) === 'text') return true
  return (
    ABSOLUTE.test(resolveInlineFilePath(value)) ||
    [OF_HOME, RELATIVE, OF_WORKSPACE].some((shape) => shape.test(path))
  )
}
