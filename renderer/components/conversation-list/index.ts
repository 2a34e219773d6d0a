import { Body } from './Body'
import {
  FilterBar,
  Frame,
  GroupHeader,
  GroupHeaderActionButton,
  GroupShowMore,
  Header,
  HeaderActionButton,
  HeaderItem,
  Search,
  SectionCollapseActionButton,
  SectionHeader,
} from './headers'
import { Item, ItemActions, ItemLeadingSlot, ItemTitle } from './Item'
import { RenameField } from './RenameField'
import { ResourceListProvider } from './ResourceListProvider'
import { SectionToggleMenuItem } from './SectionToggleMenuItem'
import { ErrorState, LoadingState } from './states'

/**
 * A list of topics, sessions or the like: searched, grouped, renamed, put in order, found again.
 *
 *     <ResourceList.Provider variant="topic" items={topics} …>
 *       <ResourceList.Frame>
 *         <ResourceList.Search />
 *         <ResourceList.Body renderItem={renderTopic} />
 *       </ResourceList.Frame>
 *     </ResourceList.Provider>
 */
export const ResourceList = {
  Provider: ResourceListProvider,
  Frame,
  Header,
  HeaderItem,
  HeaderActionButton,
  GroupHeaderActionButton,
  Search,
  FilterBar,
  Body,
  Item,
  ItemLeadingSlot,
  ItemTitle,
  ItemActions,
  RenameField,
  SectionHeader,
  GroupHeader,
  SectionToggleMenuItem,
  SectionCollapseActionButton,
  GroupShowMore,
  LoadingState,
  ErrorState,
}

export {
  type RevealRequest,
  useResourceListActions,
  useResourceListControls,
  useResourceListGroupState,
  useResourceListRowState,
} from './context'
export * from './derive'
export * from './order'
export type { ResourceListProviderProps } from './ResourceListProvider'
export { ResourceListUiService } from './ResourceListUiService'
export { useLabelOverflow } from './useLabelOverflow'
export { ConversationSidebarToggleButton } from './ConversationSidebarToggleButton'
export * from './entityRail'
export { ResourceEntityRail } from './ResourceEntityRail'
export { useResourceListPinnedState } from './usePinnedState'
export { useToday } from './useToday'
