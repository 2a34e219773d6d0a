export { applyMutation, indexTree, type TreeState } from './treeState'
export { type DirectoryTree, useDirectoryTree } from './useDirectoryTree'
