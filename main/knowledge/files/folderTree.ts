import fs from 'node:fs/promises'
import path from 'node:path'

import { knowledgeSupportedFileExts } from '@shared/data/file'
import { compareNames } from '@shared/utils/compareNames'

import { copy } from '../../core/atomicFiles/atomicStreams'

/** A folder of the user's, and its copy in the base: only what can be read, and no folder without such files. */

export type FolderTreeNode = FolderNode | FileNode
interface FolderNode {
  type: 'folder'
  /** "/" and the path below the chosen folder, with "/" between its parts. */
  treePath: string
  externalPath: string
  children: FolderTreeNode[]
}
interface FileNode {
  type: 'file'
  treePath: string
  externalPath: string
}

const KNOWLEDGE_SUPPORTED_FILE_EXT_SET: ReadonlySet<string> = new Set(knowledgeSupportedFileExts)

/** By name. What is hidden stays out, and so do links, which may lead anywhere. */
export async function readDirectoryTree(
  folder: string,
  signal?: AbortSignal,
  treePath = '',
): Promise<FolderNode> {
  signal?.throwIfAborted()
  const children: FolderTreeNode[] = []
  const entries = await fs.readdir(folder, { withFileTypes: true })
  for (const entry of entries.sort((a, b) => compareNames(a.name, b.name))) {
    signal?.throwIfAborted()
    if (entry.name.startsWith('.')) continue
    const externalPath = path.join(folder, entry.name)
    const childPath = `${treePath}/${entry.name}`
    if (entry.isDirectory()) children.push(await readDirectoryTree(externalPath, signal, childPath))
    else if (entry.isFile()) children.push({ type: 'file', treePath: childPath, externalPath })
  }
  return { type: 'folder', treePath, externalPath: folder, children }
}

/** Null where nothing is left. */
export function keepSupportedFiles(node: FolderNode): FolderNode | null {
  const children = node.children.flatMap((child) => {
    if (child.type === 'folder') return keepSupportedFiles(child) ?? []
    return KNOWLEDGE_SUPPORTED_FILE_EXT_SET.has(path.extname(child.treePath).toLowerCase()) ? child : []
  })
  return children.length > 0 ? { ...node, children } : null
}

const listFiles = (node: FolderTreeNode): FileNode[] =>
  node.type === 'file' ? [node] : node.children.flatMap(listFiles)

/** All files of the tree, below the target. `onProgress` hears of each new percentage. */
export async function copyTree(
  tree: FolderNode,
  target: string,
  signal: AbortSignal,
  onProgress: (percentage: number) => void,
): Promise<void> {
  const files = listFiles(tree)
  let last = 0
  onProgress(0)
  for (const [index, { externalPath, treePath }] of files.entries()) {
    signal.throwIfAborted()
    const file = path.join(target, treePath)
    await fs.mkdir(path.dirname(file), { recursive: true })
    await copy(externalPath, file, signal)
    const percentage = Math.round(((index + 1) / files.length) * 100)
    if (percentage !== last) onProgress((last = percentage))
  }
}
