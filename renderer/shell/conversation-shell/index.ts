export { ContextButton } from './ContextButton'
export { ContextModelPicker } from './ContextModelPicker'
export { ConversationShell } from './ConversationShell'
export { ConversationPage, SingleConversation, useConversationPage } from './ConversationPage'
export { ConversationGreeting, ConversationStageCenter, MessageListInitialLoading } from './ConversationStage'
export { ConversationView } from './ConversationView'
export { ConversationList } from './list/ConversationList'
export { ConversationListMenu } from './list/ConversationListMenu'
export { ConversationRow, type ConversationRowActions } from './list/ConversationRow'
export type { RightPanelCapability } from './right-pane/panels'
export {
  RightPanelProvider,
  useOptionalRightPanelState,
  useRightPanelActions,
  useRightPanelState,
} from './right-pane/RightPanelProvider'
export { RightPanelViewport } from './right-pane/RightPanelViewport'
export { RESOURCE_PANE_TAB, RightPanelShortcut } from './right-pane/shortcuts'
export {
  ConversationTopBarPortal,
  ConversationTopBarPortalHost,
  ConversationTopBarPortalProvider,
} from './topBarPortal'
export { findLatestUpdated } from './untouched'
export { useConversationCenterSurface } from './useCenterSurface'
export { useClassicLayoutRightPaneOpen } from './useClassicLayoutRightPaneOpen'
export { findDropPlace } from './list/dropPlace'
export { arrangeConversationLists, EntityRail, UNLINKED_ENTITY_ID } from './list/EntityRail'
export { useConversationActions } from './list/useConversationActions'
export { useConversationEntry } from './useConversationEntry'
export { useConversationShellPaneState } from './usePaneState'
