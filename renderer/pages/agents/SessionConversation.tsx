import type { AgentSession } from '@shared/data/agent'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { ComposerCore } from '@renderer/components/composer/ComposerCore'
import { useDraftEditor } from '@renderer/components/composer/drafts'
import { ComposerOverridesProvider } from '@renderer/components/composer/overrides'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  type MessageListActions,
  type MessageListRuntime,
  useMessageListCapabilities,
} from '@renderer/components/message-list'
import type { SendInput } from '@renderer/conversation/actions/useChatRuntimeState'
import { useLocateMessage } from '@renderer/conversation/useLocateMessage'
import { useAgent } from '@renderer/hooks/agents'
import {
  ConversationGreeting,
  ConversationStageCenter,
  MessageListInitialLoading,
} from '@renderer/shell/conversation-shell'

import { useShowWishedMessage } from '../chat/useShowWishedMessage'
import { AgentComposer } from './composer/AgentComposer'
import { SessionMessageArea } from './messages/SessionMessageArea'
import { useSessionHistory } from './messages/useSessionHistory'
import { useSessionMessageActions } from './messages/useSessionMessageActions'
import { usePaneActions } from './rightPane/SessionRightPane'
import { useSessionRuntime } from './useSessionRuntime'
import { useSessionTopic } from './useSessionTopic'

/** One session: what was said and done, and the place to go on. */
export function SessionConversation({ session }: { session: AgentSession }) {
  const { t } = useTranslation()
  const { agent } = useAgent(session.agentId)
  const topic = useSessionTopic(session)
  const history = useSessionHistory(session.id)
  const runtime = useSessionRuntime(topic.id, history)
  const list = useRef<MessageListRuntime>(null)
  const locateMessage = useLocateMessage(list, history)
  useShowWishedMessage(session.id, history.isLoading, locateMessage)
  const capabilities = useMessageListCapabilities()
  const editor = useDraftEditor(topic.id)
  const sessionActions = useSessionMessageActions(session, history)
  const paneActions = usePaneActions()
  const { loadOlder, loadUntil } = history
  const actions = useMemo<MessageListActions>(
    () => ({
      ...capabilities.actions,
      ...sessionActions,
      ...paneActions,
      loadOlder,
      loadUntil: ({ messageId }) => loadUntil(messageId),
      locateMessage,
      bindRuntime(runtimeOfList) {
        list.current = runtimeOfList
        return () => (list.current = null)
      },
    }),
    [capabilities.actions, sessionActions, paneActions, loadOlder, loadUntil, locateMessage],
  )
  const { isFulfilled, markSeen, send } = runtime
  useEffect(() => {
    if (isFulfilled) markSeen()
  }, [isFulfilled, markSeen])
  const sendNow = useCallback(
    async (input: SendInput) => {
      list.current?.scrollToBottom()
      const acknowledgement = await send(input)
      list.current?.scrollToBottom()
      return acknowledgement !== undefined && acknowledgement.mode !== 'blocked'
    },
    [send],
  )

  const hasMessages = history.uiMessages.length > 0
  const isUnread = history.error !== undefined && !hasMessages
  const isEmpty = !hasMessages && !isUnread && !history.isLoading
  return (
    <ComposerOverridesProvider>
      <ConversationStageCenter
        placement={isEmpty ? 'home' : 'docked'}
        greeting={
          <ConversationGreeting avatar={agent?.configuration?.avatar} title={t('agent.session.greeting')} />
        }
        main={
          isUnread ? (
            <ReadFailure error={history.error!} onRetry={history.refresh} />
          ) : history.isLoading ? (
            <MessageListInitialLoading />
          ) : (
            <SessionMessageArea
              topic={topic}
              history={history}
              runtime={runtime}
              actions={actions}
              state={capabilities.state}
            />
          )
        }
        composer={
          <ComposerCore
            fallback={
              agent && (
                <AgentComposer
                  session={session}
                  agent={agent}
                  editor={editor}
                  isNew={isEmpty}
                  isTurnActive={runtime.isTurnActive}
                  onSend={sendNow}
                  onStop={runtime.stop}
                />
              )
            }
          />
        }
      />
    </ComposerOverridesProvider>
  )
}
