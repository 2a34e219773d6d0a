import type { AgentSession } from '@shared/data/agent'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useDraftEditor } from '@renderer/components/composer/drafts'
import { useAgent } from '@renderer/hooks/agents'
import { ConversationGreeting, ConversationView } from '@renderer/shell/conversation-shell'

import { AgentComposer } from './composer/AgentComposer'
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
  const editor = useDraftEditor(topic.id)
  const sessionActions = useSessionMessageActions(session, history)
  const paneActions = usePaneActions()
  const actions = useMemo(() => ({ ...sessionActions, ...paneActions }), [sessionActions, paneActions])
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
