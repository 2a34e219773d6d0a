import type { ObsidianEntry } from '@shared/ipc/export'
import { stringify } from 'yaml'

import type { TreeSelectOption } from '@renderer/components/tree-select'

/** What becomes of a note that is there already. */
export const OBSIDIAN_METHODS = { APPEND: '1', PREPEND: '2', NEW_OR_OVERWRITE: '3' } as const
export type ObsidianProcessingMethod = (typeof OBSIDIAN_METHODS)[keyof typeof OBSIDIAN_METHODS]

const METHOD_IN_LINK: Record<ObsidianProcessingMethod, string> = {
  '1': 'append',
  '2': 'prepend',
  '3': 'overwrite',
}

interface FrontMatter {
  title: string
  created: string
  source: string
  /** With commas between them. */
  tags: string
}

/** A new note tells what it is; what is added to another one is set off by a rule. */
export function toObsidianContent(
  markdown: string,
  method: ObsidianProcessingMethod,
  { tags, ...values }: FrontMatter,
): string {
  if (method !== OBSIDIAN_METHODS.NEW_OR_OVERWRITE) return `\n---\n${markdown}`
  const list = tags
    .split(/[,，]/)
    .map((tag) => tag.trim())
    .filter(Boolean)
  return `---\n${stringify({ ...values, tags: list }, { lineWidth: 0 })}---\n${markdown}`
}

const RESERVED_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\..*)?$/i
const LONGEST_NAME = 245

/** A name that the program and the system allow. */
export function transformObsidianFileName(title: string, userAgent = navigator.userAgent): string {
  const isWindows = /win/i.test(userAgent)
  let name = title.replaceAll(/[#|\\^[\]<>:"/?*]/g, '')
  if (isWindows) name = name.replace(/[\s.]+$/, '')
  if (isWindows && RESERVED_NAME.test(name)) name = `_${name}`
  if (!isWindows) name = name.replace(/^\./, '_')
  return name.replace(/^\.+/, '').trim().slice(0, LONGEST_NAME) || 'Untitled'
}

interface ObsidianPlace {
  vault: string
  /** A folder of the vault or an existing note; empty: the top. */
  folder: string
  title: string
  processingMethod: ObsidianProcessingMethod
}

/** The program takes the text from the clipboard. */
export function toObsidianLink({ vault, folder, title, processingMethod }: ObsidianPlace): string {
  const above = folder && !folder.endsWith('/') ? `${folder}/` : folder
  const file = folder.endsWith('.md') ? folder : `${above}${transformObsidianFileName(title)}.md`
  const place = `file=${encodeURIComponent(file)}&vault=${encodeURIComponent(vault)}`
  return `obsidian://new?${place}&clipboard&${METHOD_IN_LINK[processingMethod]}=true`
}

/** The folders and notes of a vault below one root, folders first. */
export function convertToTreeData(
  entries: readonly ObsidianEntry[],
  rootTitle: string,
  noteIcon?: React.ReactNode,
): TreeSelectOption[] {
  const root = { value: '', title: rootTitle, children: [] as TreeSelectOption[] }
  const folders = new Map<string, TreeSelectOption & { children: TreeSelectOption[] }>([['', root]])
  const depthOf = ({ path }: ObsidianEntry) => path.split('/').length
  const listed = entries.filter(({ type }) => type === 'folder').toSorted((a, b) => depthOf(a) - depthOf(b))
  for (const { path } of listed) {
    let above = root
    let prefix = ''
    for (const title of path.split('/')) {
      prefix = prefix ? `${prefix}/${title}` : title
      let folder = folders.get(prefix)
      if (!folder) {
        folder = { value: prefix, key: prefix, title, children: [] }
        above.children.push(folder)
        folders.set(prefix, folder)
      }
      above = folder as typeof root
    }
  }
  for (const { path, name, type } of entries) {
    if (type !== 'markdown') continue
    const folder = folders.get(path.slice(0, Math.max(path.lastIndexOf('/'), 0))) ?? root
    folder.children.push({ value: path, title: name, icon: noteIcon })
  }
  return [root]
}
