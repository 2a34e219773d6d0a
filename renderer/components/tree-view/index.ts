export { flattenTree, type FlatTreeRow, type TreeAdapter } from './flattenTree'
export {
  type TreeActions,
  TreeActionsContext,
  TreeRow,
  TreeRowInner,
  type TreeRowView,
  TreeSelectionContext,
  useTreeActions,
  useTreeSelection,
} from './TreeRow'
export { useExpandedState, useSelectionState } from './treeState'
