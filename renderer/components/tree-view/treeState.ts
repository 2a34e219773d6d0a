import { useCallback, useRef, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

interface ExpandedOptions {
  /** For a page that keeps them. */
  expandedIds?: ReadonlySet<string>
  defaultExpandedIds?: ReadonlySet<string>
  onExpandedChange?: (expandedIds: ReadonlySet<string>) => void
}

const NONE: ReadonlySet<string> = new Set()

export function useExpandedState({
  expandedIds: controlled,
  defaultExpandedIds = NONE,
  onExpandedChange,
}: ExpandedOptions = {}) {
  const [own, setOwn] = useState(defaultExpandedIds)
  const expandedIds = controlled ?? own
  // Another toggle may come before the next draw.
  const newest = useRef(own)
  const latest = useLatest({ controlled, onExpandedChange })
  const toggle = useCallback(
    (id: string) => {
      const { controlled: given, onExpandedChange: tell } = latest.current
      const next = new Set(given ?? newest.current)
      if (!next.delete(id)) next.add(id)
      if (!given) {
        newest.current = next
        setOwn(next)
      }
      tell?.(next)
    },
    [latest],
  )
  const isExpanded = useCallback((id: string) => expandedIds.has(id), [expandedIds])
  return { expandedIds, toggle, isExpanded }
}
