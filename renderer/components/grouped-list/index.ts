export * from './drag'
export {
  GroupedSortableVirtualList,
  type GroupedSortableVirtualListProps,
} from './GroupedSortableVirtualList'
export { GroupedVirtualList, type GroupedVirtualListProps } from './GroupedVirtualList'
export * from './rows'
export {
  DropIndicator,
  DroppableGroupHeaderRow,
  GroupFooterRow,
  GroupHeaderRow,
  SortableGroupHeaderRow,
  SortableItemRow,
} from './rowViews'
