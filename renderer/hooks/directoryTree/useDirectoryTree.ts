import type { DirectoryTreeOptions, TreeDirRoot } from '@shared/data/file'
import { useEffect, useState } from 'react'

import { type OpenTree, watchTree } from './watchTree'

interface DirectoryTree {
  /** The same object as long as the folder is followed; `version` tells when something in it has changed. */
  root: TreeDirRoot | undefined
  version: number
  isLoading: boolean
  error: Error | undefined
  isLive: boolean
  /** Id for the request "file.tree.rename", which tells the tree of renames that the page makes itself. */
  treeId: string | undefined
}

interface Shown extends Partial<OpenTree> {
  key: string
  version: number
  error?: Error
}

/** The content of a folder as a tree that follows the disk. Without a folder there is no tree. */
export function useDirectoryTree(folder: string | undefined, options?: DirectoryTreeOptions): DirectoryTree {
  const wishes = JSON.stringify(options)
  const key = `${folder}\0${wishes}`
  const [shown, setShown] = useState<Shown>({ key, version: 0 })

  useEffect(() => {
    if (!folder) return
    const show = (change: Partial<Shown>) =>
      setShown((now) => ({ ...(now.key === key ? now : { key }), ...change, version: now.version + 1 }))
    // Renders at most once per frame, since a script may change thousands of files at once.
    let frame = 0
    const showSoon = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        show({})
      })
    }
    const stop = watchTree(folder, wishes ? (JSON.parse(wishes) as DirectoryTreeOptions) : undefined, {
      onOpen: (tree) => show({ ...tree, error: undefined }),
      onChange: showSoon,
      onError: (error) => show({ error, state: undefined, treeId: undefined }),
    })
    return () => {
      cancelAnimationFrame(frame)
      stop()
    }
  }, [folder, wishes, key])

  const current = shown.key === key ? shown : undefined
  const root = folder ? current?.state?.root : undefined
  return {
    root,
    version: shown.version,
    isLoading: Boolean(folder) && !root && !current?.error,
    error: current?.error,
    isLive: current?.isLive ?? true,
    treeId: current?.treeId,
  }
}
