import type { MouseEvent, ReactNode } from 'react'

import { MenuItem } from '../kit'
import { useResourceListActions } from './context'
import { useExpandedGroupIds, useSectionGroupIds } from './headers'

interface SectionToggleMenuItemProps {
  sectionIds: readonly string[]
  collapseIcon?: ReactNode
  collapseLabel: ReactNode
  expandIcon?: ReactNode
  expandLabel: ReactNode
  disabled?: boolean
  onClick?: (event: MouseEvent<HTMLButtonElement>) => void
}

/** Folds the groups of these sections, or unfolds them when all are folded. */
export function SectionToggleMenuItem({
  sectionIds,
  collapseIcon,
  collapseLabel,
  expandIcon,
  expandLabel,
  disabled = false,
  onClick,
}: SectionToggleMenuItemProps) {
  const groups = useSectionGroupIds(sectionIds)
  const expandedIds = useExpandedGroupIds(sectionIds)
  const { collapseGroups, expandGroups } = useResourceListActions()
  const isExpanded = expandedIds.length > 0
  return (
    <MenuItem
      icon={isExpanded ? collapseIcon : expandIcon}
      label={isExpanded ? collapseLabel : expandLabel}
      disabled={disabled || !groups.length}
      onClick={(event) => {
        onClick?.(event)
        if (event.defaultPrevented) return
        if (isExpanded) collapseGroups(expandedIds)
        else expandGroups([...sectionIds, ...groups.map(({ id }) => id)])
      }}
    />
  )
}
