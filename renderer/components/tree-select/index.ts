export { TreeSelect } from './TreeSelect'
export { toVisibleTree, type TreeSelectOption } from './visibleTree'
