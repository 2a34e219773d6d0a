export { applyMutation, indexTree } from './treeState'
export { watchTree } from './watchTree'
export { useDirectoryTree } from './useDirectoryTree'
