export { applyMutation, indexTree, type TreeState } from './treeState'
export { watchTree } from './watchTree'
export { type DirectoryTree, useDirectoryTree } from './useDirectoryTree'
