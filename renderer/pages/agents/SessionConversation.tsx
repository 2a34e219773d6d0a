import type { AgentSession } from '@shared/data/agent'
import { isToolUIPart } from '@shared/data/message'
import { useCallback, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useDraftEditor } from '@renderer/components/composer/drafts'
import type { MessageListItem } from '@renderer/components/message-list'
import type { SendInput } from '@renderer/conversation/useConversationRuntime'
import { useAgent } from '@renderer/hooks/agents'
import { useLatest } from '@renderer/hooks/useLatest'
import { ConversationGreeting, ConversationView } from '@renderer/shell/conversation-shell'

import { AgentComposer } from './composer/AgentComposer'
import { type SessionHistory, useSessionHistory } from './messages/useSessionHistory'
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
  const editor = useDraftEditor(topic.id)
  const sessionActions = useSessionMessageActions(session, history)
  const paneActions = usePaneActions()
  const continueAnswer = useContinueAnswer(history, runtime.send)
  const isAlive = session.agentId !== null
  const actions = useMemo(
    () => ({ ...sessionActions, ...paneActions, ...(isAlive && { continueAnswer }) }),
    [sessionActions, paneActions, isAlive, continueAnswer],
  )
  return (
    <ConversationView
      id={session.id}
      topic={topic}
      history={history}
      runtime={runtime}
      actions={actions}
      greeting={
        <ConversationGreeting avatar={agent?.configuration?.avatar} title={t('agent.session.greeting')} />
      }
      renderComposer={({ isEmpty, onSend }) =>
        agent ? (
          <AgentComposer
            session={session}
            agent={agent}
            editor={editor}
            isNew={isEmpty}
            isTurnActive={runtime.isTurnActive}
            onSend={onSend}
            onStop={runtime.stop}
          />
        ) : (
          session.agentId === null && (
            <p className="px-6 pt-2 pb-6 text-center text-sm text-muted-foreground">
              {t('agent.session.agent_deleted')}
            </p>
          )
        )
      }
    />
  )
}

/** Asks for the rest, or once more when nothing had come. */
function useContinueAnswer(history: SessionHistory, send: (input: SendInput) => Promise<unknown>) {
  const { t } = useTranslation()
  const latest = useLatest(history)
  return useCallback(
    async ({ id }: MessageListItem) => {
      const { uiMessages } = latest.current
      const place = uiMessages.findIndex((message) => message.id === id)
      const hasBegun = uiMessages[place]?.parts.some((part) => part.type === 'text' || isToolUIPart(part))
      const question = uiMessages.slice(0, place).findLast(({ role }) => role === 'user')
      const text = t('message.chat.completion.continue_question')
      await send({ text, options: hasBegun ? {} : { userMessageParts: question?.parts } })
    },
    [latest, send, t],
  )
}
