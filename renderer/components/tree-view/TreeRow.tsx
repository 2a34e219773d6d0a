import { createContext, type HTMLAttributes, memo, type ReactNode, useCallback, useContext } from 'react'

/** What changes with every press on a row. */
export const TreeSelectionContext = createContext<{
  expandedIds: ReadonlySet<string>
  selectedId: string | null
}>({ expandedIds: new Set(), selectedId: null })

export interface TreeActions {
  toggle: (id: string) => void
  select: (id: string) => void
  /** For the element that starts a drag. */
  getDragHandleProps?: (id: string) => HTMLAttributes<HTMLElement>
}
export const TreeActionsContext = createContext<TreeActions | null>(null)

export const useTreeSelection = () => useContext(TreeSelectionContext)

export function useTreeActions(): TreeActions {
  const actions = useContext(TreeActionsContext)
  if (!actions) throw new Error('This row stands outside a tree')
  return actions
}

interface DragState {
  isDragging?: boolean
  isDragOver?: boolean
  dragPosition?: 'before' | 'inside' | 'after'
}

export interface TreeRowView<Node> extends DragState {
  node: Node
  depth: number
  isExpanded: boolean
  isSelected: boolean
  toggleExpanded: () => void
  selectNode: () => void
  dragHandleProps?: HTMLAttributes<HTMLElement>
}

interface TreeRowProps<Node> extends DragState {
  id: string
  node: Node
  depth: number
  hasChildren: boolean
  renderRow: (row: TreeRowView<Node>) => ReactNode
}

export function TreeRowInner<Node>({ id, hasChildren, renderRow, ...row }: TreeRowProps<Node>) {
  const { expandedIds, selectedId } = useTreeSelection()
  const { toggle, select, getDragHandleProps } = useTreeActions()
  const toggleExpanded = useCallback(() => {
    if (hasChildren) toggle(id)
  }, [hasChildren, toggle, id])
  const selectNode = useCallback(() => select(id), [select, id])
  return renderRow({
    ...row,
    isExpanded: expandedIds.has(id),
    isSelected: selectedId === id,
    toggleExpanded,
    selectNode,
    dragHandleProps: getDragHandleProps?.(id),
  })
}

export const TreeRow = memo(TreeRowInner) as typeof TreeRowInner
