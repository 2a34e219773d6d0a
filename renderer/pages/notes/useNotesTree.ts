import { useDeferredValue, useMemo, useState } from 'react'

import { useDirectoryTree } from '@renderer/hooks/directoryTree'
import { shareStructure } from '@renderer/services/shareStructure'

import { type DropPosition, type NotesTreeNode, reorderTreeNodes } from './noteNodes'
import { projectChild, sortTree } from './projectTree'
import { useNotesSettings } from './useNotesSettings'

const NOTES = {
  extensions: ['.md', '.markdown'],
  // Folders of notes are called "Build" or "Target" as well, and a ".gitignore" means repositories.
  respectGitignore: false,
  withoutPackages: true,
  withStats: true,
  watchMissingRoot: true,
}

interface Move {
  source: string
  target: string
  position: DropPosition
}

/** The notes folder as it is on the disk, in the order that the user has chosen. */
export function useNotesTree(folder: string | undefined) {
  const { sortType } = useNotesSettings()
  const { root, version, isLoading, error, treeId } = useDirectoryTree(folder, NOTES)
  // Thousands of notes take a few frames, and a letter that is typed doesn't wait for them.
  const shownVersion = useDeferredValue(version)
  const sorted = useMemo(() => {
    if (!root) return []
    const nodes = Array.from(root.children.values(), (child) => projectChild(child, root.path))
    return sortTree(nodes, sortType)
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- The tree changes in place; its version tells when.
  }, [root, shownVersion, sortType])

  /** Notes that were dragged beside others keep their place as long as the page is there. */
  const [moves, setMoves] = useState<readonly Move[]>([])
  const nodes = useMemo(
    () =>
      moves.reduce<NotesTreeNode[]>(
        (tree, { source, target, position }) => reorderTreeNodes(tree, source, target, position),
        sorted,
      ),
    [sorted, moves],
  )
  const reorder = (move: Move) =>
    setMoves((now) => [...now.filter(({ source }) => source !== move.source), move])
  return { nodes: useKeptIdentity(nodes), isLoading: isLoading || !folder, error, treeId, reorder }
}

/** A note that was stored is another one; all others stay what they were, and are not drawn again. */
function useKeptIdentity(given: NotesTreeNode[]): NotesTreeNode[] {
  const [kept, setKept] = useState({ given, nodes: given })
  if (kept.given !== given) setKept({ given, nodes: shareStructure(kept.nodes, given) })
  return kept.nodes
}
