import type { NotesSortType } from '@shared/data/preference'
import type { TreeDir, TreeNode } from '@shared/data/file'

import { compareNames } from '@renderer/i18n/formats'

import { normalizePathValue, type NotesTreeNode } from './noteNodes'

const MARKDOWN = /\.md$/i

/** A file or folder of the disk, with everything below it, as the notes page shows it. */
export function projectChild(node: TreeNode, rootPath: string): NotesTreeNode {
  const externalPath = normalizePathValue(node.path)
  const relative = externalPath.slice(normalizePathValue(rootPath).length).replace(/^\/+/, '')
  const isFolder = node.isTreeDir()
  return {
    id: externalPath,
    name: isFolder ? node.basename : node.basename.replace(MARKDOWN, ''),
    type: isFolder ? 'folder' : 'file',
    treePath: `/${isFolder ? relative.replace(/\/+$/, '') : relative.replace(MARKDOWN, '')}`,
    externalPath,
    createdAt: toTime(node.stats?.birthtime),
    updatedAt: toTime(node.stats?.mtime),
    ...(isFolder && {
      children: Array.from((node as TreeDir).children.values(), (child) => projectChild(child, rootPath)),
    }),
  }
}

const toTime = (milliseconds: number | undefined) =>
  milliseconds === undefined ? '' : new Date(milliseconds).toISOString()

type Compare = (a: NotesTreeNode, b: NotesTreeNode) => number

const byName: Compare = (a, b) => compareNames(a.name, b.name)
// ISO times are in order as texts; an unknown one is the oldest.
const byText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

const SORTERS: Record<NotesSortType, Compare> = {
  sort_a2z: byName,
  sort_z2a: (a, b) => byName(b, a),
  sort_updated_desc: (a, b) => byText(b.updatedAt, a.updatedAt),
  sort_updated_asc: (a, b) => byText(a.updatedAt, b.updatedAt),
  sort_created_desc: (a, b) => byText(b.createdAt, a.createdAt),
  sort_created_asc: (a, b) => byText(a.createdAt, b.createdAt),
}

export const getSorter = (sortType: NotesSortType): Compare => SORTERS[sortType] ?? byName

/** Folders first, at every level. */
export function sortTree(nodes: readonly NotesTreeNode[], sortType: NotesSortType): NotesTreeNode[] {
  const compare = getSorter(sortType)
  const isFile = (node: NotesTreeNode) => Number(node.type === 'file')
  return nodes
    .map((node) => (node.children ? { ...node, children: sortTree(node.children, sortType) } : node))
    .toSorted((a, b) => isFile(a) - isFile(b) || compare(a, b))
}
