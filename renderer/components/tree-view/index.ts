export { flattenTree, type FlatTreeRow, type TreeAdapter } from './flattenTree'
export { useExpandedState } from './treeState'
