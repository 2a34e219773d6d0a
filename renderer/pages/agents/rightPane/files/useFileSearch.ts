import { useEffect, useState } from 'react'

import type { FlatTreeRow } from '@renderer/components/tree-view'
import { compareNames } from '@renderer/i18n/formats'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('FileSearch')

const DEBOUNCE_MS = 200
const MAX_ENTRIES = 500

export interface FileNode {
  path: string
  name: string
  isFolder: boolean
}

type Rows = readonly FlatTreeRow<FileNode>[]

/** The files whose names fit, below their folders; undefined without a question or an answer. */
export function useFileSearch(workspace: string, search: string): Rows | undefined {
  const query = search.trim()
  const [found, setFound] = useState<{ key: string; rows: Rows }>()
  const key = `${workspace}\0${query}`
  useEffect(() => {
    if (!query) return
    let isWanted = true
    const look = async () => {
      const entries = await window.api.file.listDirectoryEntries(workspace, {
        recursive: true,
        maxDepth: 0,
        maxEntries: MAX_ENTRIES,
        searchPattern: query,
        // As the panel shows them: finished websites and documents often lie in "dist" and "build".
        respectGitignore: false,
      })
      if (isWanted) setFound({ key, rows: projectFound(workspace, entries) })
    }
    const timer = setTimeout(
      () => void look().catch((error: unknown) => logger.warn('Failed to search workspace files', error)),
      DEBOUNCE_MS,
    )
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [workspace, query, key])
  // The last answer stays until the next is there.
  return query ? found?.rows : undefined
}

interface Folder {
  node: FileNode
  children: Map<string, Folder>
}

/** Each path with the folders on the way to it. */
function projectFound(workspace: string, entries: readonly { path: string; isDirectory: boolean }[]): Rows {
  const base = workspace.replaceAll('\\', '/').replace(/\/$/, '')
  const root: Folder = { node: { path: base, name: '', isFolder: true }, children: new Map() }
  for (const { path, isDirectory } of entries) {
    if (!path.startsWith(`${base}/`)) continue
    const names = path.slice(base.length + 1).split('/')
    let folder = root
    for (const [index, name] of names.entries()) {
      const isFolder = isDirectory || index < names.length - 1
      const next = folder.children.get(name) ?? {
        node: { path: `${folder.node.path}/${name}`, name, isFolder },
        children: new Map(),
      }
      folder.children.set(name, next)
      folder = next
    }
  }
  const flatten = ({ children }: Folder, depth: number): FlatTreeRow<FileNode>[] =>
    [...children.values()]
      .toSorted(
        (a, b) => Number(b.node.isFolder) - Number(a.node.isFolder) || compareNames(a.node.name, b.node.name),
      )
      .flatMap((child) => [{ id: child.node.path, node: child.node, depth }, ...flatten(child, depth + 1)])
  return flatten(root, 0)
}
