import { useMemo } from 'react'

import { useMessageSelection } from '../selection/useMessageSelection'
import type { MessageListActions, MessageListState } from '../types'
import { useMessageListRenderConfig } from './useMessageListRenderConfig'
import { useMessageMenuConfig } from './useMessageMenuConfig'
import { useMessagePlatformActions } from './useMessagePlatformActions'

interface Capabilities {
  state: Pick<MessageListState, 'renderConfig' | 'menuConfig' | 'selection'>
  actions: MessageListActions
}

/**
 * What every page lends its message list, whatever the conversation is with. What messages belong to, such as a topic, is
 * the page's own matter.
 */
export function useMessageListCapabilities(): Capabilities {
  const { renderConfig, updateRenderConfig } = useMessageListRenderConfig()
  const menuConfig = useMessageMenuConfig()
  const { selection, selectMessages, endSelection } = useMessageSelection()
  const platformActions = useMessagePlatformActions()
  const state = useMemo(
    () => ({ renderConfig, menuConfig, selection }),
    [renderConfig, menuConfig, selection],
  )
  const actions = useMemo(
    () => ({ ...platformActions, updateRenderConfig, selectMessages, endSelection }),
    [platformActions, updateRenderConfig, selectMessages, endSelection],
  )
  return { state, actions }
}
