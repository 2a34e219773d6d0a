import { isUniqueModelId } from '@shared/data/model'
import { useDeferredValue, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { useDraftEditor } from '@renderer/components/composer/drafts'
import { useChatRuntimeState } from '@renderer/conversation/actions/useChatRuntimeState'
import type { MessageListItem } from '@renderer/components/message-list'
import { findMessages } from '@renderer/conversation/findMessages'
import { useTopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useAssistantApiById } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import { ConversationGreeting, ConversationView } from '@renderer/shell/conversation-shell'

import { Composer } from './composer/Composer'
import { useMessageEditing } from './composer/useMessageEditing'
import { useMessageActions } from './messages/useMessageActions'

interface ConversationProps {
  topic: RendererTopic
}

/** One topic: what was said, and the place to go on. */
export function Conversation({ topic }: ConversationProps) {
  const { t } = useTranslation()
  const { assistant } = useAssistantApiById(topic.assistantId)
  const history = useTopicMessages(topic.id)
  const runtime = useChatRuntimeState({ topicId: topic.id, history })
  // Who opens a conversation to write needn't wait until its messages are drawn.
  const isComposerThere = useDeferredValue(true, false)
  const editor = useDraftEditor(topic.id)
  const editing = useMessageEditing(topic.id, editor)
  const { startEditing } = editing
  const { isTurnActive, send, stop } = runtime
  const messageActions = useMessageActions({ topic, history, isTurnActive, startEditing })
  const actions = useMemo(
    () => ({
      ...messageActions,
      findMessages: (query: string) => findMessages({ topicId: topic.id }, query),
      async continueAnswer({ id, modelId }: MessageListItem) {
        const mentionedModels = modelId && isUniqueModelId(modelId) ? [modelId] : undefined
        const text = t('message.chat.completion.continue_question')
        await send({ text, options: { parentAnchorId: id, mentionedModels } })
      },
    }),
    [topic.id, messageActions, send, t],
  )
  return (
    <ConversationView
      id={topic.id}
      topic={topic}
      history={history}
      runtime={runtime}
      actions={actions}
      isNew={topic.activeNodeId === null}
      isDeferred={!isComposerThere}
      greeting={<ConversationGreeting avatar={assistant?.emoji} title={t('chat.empty.title')} />}
      renderComposer={({ onLocate, onFollow, onSend }) => (
        <Composer
          topic={topic}
          history={history}
          editor={editor}
          editing={editing}
          isTurnActive={isTurnActive}
          onLocate={onLocate}
          onFollow={onFollow}
          onSend={onSend}
          onStop={stop}
        />
      )}
    />
  )
}
