import type { DirectoryTreeOptions, TreeNode } from '@shared/data/file'
import { useEffect } from 'react'

import { watchTree } from '@renderer/hooks/directoryTree'
import { compareNames } from '@renderer/i18n/formats'

/** What the repository ignores is often just what the agent was asked for. */
const ONE_LEVEL: DirectoryTreeOptions = { maxDepth: 1, respectGitignore: false }

export type FolderContent = readonly TreeNode[] | Error

interface FollowedFolderProps {
  path: string
  watchMissingRoot?: boolean
  /** Stays the same function. */
  onChange: (path: string, content: FolderContent) => void
}

/** Tells what lies in one folder, now and after every change, for as long as it is drawn. */
export function FollowedFolder({ path, watchMissingRoot, onChange }: FollowedFolderProps) {
  useEffect(() => {
    let read = (): readonly TreeNode[] => []
    // A script may change thousands of files at once, and nobody sees more than the frames.
    let frame = 0
    const tell = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0
        onChange(path, read())
      })
    }
    const stop = watchTree(
      path,
      { ...ONE_LEVEL, ...(watchMissingRoot && { watchMissingRoot }) },
      {
        onOpen({ state: { root } }) {
          read = () => [...root.children.values()].toSorted(compareNodes)
          tell()
        },
        onChange: tell,
        onError: (error) => onChange(path, error),
      },
    )
    return () => {
      cancelAnimationFrame(frame)
      stop()
    }
  }, [path, watchMissingRoot, onChange])
  return null
}

const compareNodes = (a: TreeNode, b: TreeNode): number =>
  Number(b.isTreeDir()) - Number(a.isTreeDir()) || compareNames(a.basename, b.basename)
