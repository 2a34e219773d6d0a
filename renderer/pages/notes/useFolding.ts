import { useMemo, useState } from 'react'

import { folderOf } from './noteFiles'
import type { useNote } from './useNote'

/** Which folders of the tree are open, also after a restart. */
export function useFolding(
  root: string | undefined,
  { noteByPath, patchNode }: Pick<ReturnType<typeof useNote>, 'noteByPath' | 'patchNode'>,
) {
  /** What was just folded, until it is stored. */
  const [folding, setFolding] = useState<ReadonlyMap<string, boolean>>(new Map())
  const expandedIds = useMemo(() => {
    const stored = Array.from(noteByPath.values(), ({ path, isExpanded }) => [path, isExpanded] as const)
    return new Set([...new Map([...stored, ...folding])].flatMap(([path, isOpen]) => (isOpen ? path : [])))
  }, [noteByPath, folding])

  const setExpanded = async (path: string, isExpanded: boolean) => {
    if (path === root || expandedIds.has(path) === isExpanded) return
    setFolding((now) => new Map(now).set(path, isExpanded))
    try {
      await patchNode({ externalPath: path }, { isExpanded })
    } catch {
      return // It is in the log, and folds all the same.
    }
    setFolding((now) => {
      if (now.get(path) !== isExpanded) return now
      const next = new Map(now)
      next.delete(path)
      return next
    })
  }
  /** A folder, with those above it. */
  const unfold = (path: string) => {
    for (let above = path; root && above.startsWith(`${root}/`); above = folderOf(above)) {
      void setExpanded(above, true)
    }
  }
  return { expandedIds, setExpanded, unfold }
}
