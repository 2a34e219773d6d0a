import { useRef, useState } from 'react'

import type { FileItem } from './fileItems'

export type SelectionState = boolean | 'indeterminate'

/** Which of the shown files are chosen. Those that are gone don't count. */
export function useFileSelection(files: readonly FileItem[]) {
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const anchor = useRef<string>(undefined)
  const selected = files.filter(({ id }) => chosen.has(id))
  const ids = new Set(selected.map(({ id }) => id))

  const toggle = (id: string) => {
    anchor.current = id
    setChosen(ids.has(id) ? new Set([...ids].filter((other) => other !== id)) : new Set([...ids, id]))
  }
  return {
    selected,
    has: (id: string) => ids.has(id),
    state: (ids.size > 0 && (ids.size === files.length || 'indeterminate')) as SelectionState,
    toggle,
    /** All from the one that was last chosen up to this one. */
    extendTo(id: string) {
      const indexOf = (wanted: string | undefined) => files.findIndex((file) => file.id === wanted)
      const [from, to] = [indexOf(anchor.current), indexOf(id)].toSorted((a, b) => a - b)
      if (from === -1) toggle(id)
      else setChosen(new Set([...ids, ...files.slice(from, to! + 1).map((file) => file.id)]))
    },
    selectAll: (all: readonly FileItem[]) => setChosen(new Set(all.map(({ id }) => id))),
    clear: () => setChosen(new Set()),
  }
}
