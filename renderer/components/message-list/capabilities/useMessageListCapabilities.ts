import { useMemo } from 'react'

import { useIsToolAutoApproved } from '@renderer/components/message/tools/useMcpAutoApproval'
import { useExternalEditors } from '@renderer/hooks/externalEditors'
import { usePreference } from '@renderer/hooks/usePreference'

import { useMessageListRenderConfig, useMessageMenuConfig } from '../preferences'
import { useMessageSelection } from '../selection/useMessageSelection'
import type { MessageListActions, MessageListState } from '../types'
import { useMessagePlatformActions } from './useMessagePlatformActions'

interface Capabilities {
  state: Pick<
    MessageListState,
    | 'renderConfig'
    | 'menuConfig'
    | 'selection'
    | 'messageNavigation'
    | 'isToolAutoApproved'
    | 'externalCodeEditors'
  >
  actions: MessageListActions
}

/**
 * What every page lends its message list, whatever the conversation is with. What messages belong to, such as a topic, is
 * the page's own matter.
 */
export function useMessageListCapabilities(): Capabilities {
  const { renderConfig, updateRenderConfig } = useMessageListRenderConfig()
  const menuConfig = useMessageMenuConfig()
  const [messageNavigation] = usePreference('chat.message.navigation_mode')
  const { selection, selectMessages, endSelection } = useMessageSelection()
  const isToolAutoApproved = useIsToolAutoApproved()
  const externalCodeEditors = useExternalEditors()
  const platformActions = useMessagePlatformActions()
  const state = useMemo(
    () => ({
      renderConfig,
      menuConfig,
      selection,
      messageNavigation,
      isToolAutoApproved,
      externalCodeEditors,
    }),
    [renderConfig, menuConfig, selection, messageNavigation, isToolAutoApproved, externalCodeEditors],
  )
  const actions = useMemo(
    () => ({ ...platformActions, updateRenderConfig, selectMessages, endSelection }),
    [platformActions, updateRenderConfig, selectMessages, endSelection],
  )
  return { state, actions }
}
