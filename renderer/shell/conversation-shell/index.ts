export { ConversationShell } from './ConversationShell'
export {
  type ComposerPlacement,
  ConversationGreeting,
  ConversationStageCenter,
  MessageListInitialLoading,
} from './ConversationStage'
export type { RightPanelCapability, RightPanelInstance, RightPanelProps } from './right-pane/panels'
export { RightPanelHeader, RightPanelHeaderControls } from './right-pane/RightPanel'
export {
  RightPanelProvider,
  useOptionalRightPanelState,
  useRightPanelActions,
  useRightPanelState,
} from './right-pane/RightPanelProvider'
export { RightPanelViewport } from './right-pane/RightPanelViewport'
export {
  RESOURCE_PANE_TAB,
  ResourcePaneCountButton,
  ResourcePaneLocateOpener,
  RightPanelShortcut,
} from './right-pane/shortcuts'
export {
  ConversationTopBarPortal,
  ConversationTopBarPortalHost,
  ConversationTopBarPortalProvider,
  useIsInTopBar,
} from './topBarPortal'
export { findLatestUpdated, isUntouchedSinceCreation } from './untouched'
export { useConversationCenterSurface } from './useCenterSurface'
export { useClassicLayoutRightPaneOpen } from './useClassicLayoutRightPaneOpen'
export { useConversationShellPaneState } from './usePaneState'
