export { flattenTree, type FlatTreeRow } from './flattenTree'
export { useExpandedState } from './treeState'
