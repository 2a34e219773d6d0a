export { TreeSelect, type TreeSelectProps } from './TreeSelect'
export { toVisibleTree, type TreeSelectOption } from './visibleTree'
