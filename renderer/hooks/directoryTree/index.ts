export { applyMutation, indexTree, type TreeState } from './treeState'
export { watchTree } from './watchTree'
export { useDirectoryTree } from './useDirectoryTree'
