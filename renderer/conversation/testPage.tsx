import type { MessagePart } from '@shared/data/message'
import { memo, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'

import {
  type MessageGroup,
  MessageListProvider,
  useMessageListState,
  useMessageParts,
  useStableGroups,
} from '@renderer/components/message-list'
import { followDataChanges } from '@renderer/hooks/dataApi'
import type { RendererTopic } from '@renderer/hooks/topics'
import { initI18n } from '@renderer/i18n'

import { useChatRuntimeState } from './actions/useChatRuntimeState'
import { useChatWriteActions } from './actions/useChatWriteActions'
import { useMessageDeletion } from './actions/useMessageDeletion'
import { useTopicBranchActions } from './actions/useTopicBranchActions'
import { useTopicMessages } from './tree/useTopicMessages'
import { useConversationListValue } from './useConversationListValue'

/**
 * A conversation without looks, which tests/e2e/ai/conversation.test.ts brings into a window of the real program and holds
 * through `window.chat`.
 */

const NO_ACTIONS = {}

const textOf = (parts: MessagePart[]) =>
  parts
    .map((part) => (part.type === 'text' ? part.text : part.type === 'data-error' ? '(error)' : ''))
    .join('')

const Message = memo(function Message({ id }: { id: string }) {
  const parts = useMessageParts(id)
  const message = useMessageListState((state) => state.messages.find((item) => item.id === id))
  const isProcessing = useMessageListState(
    (state) => message && state.getMessageActivityState(message).isProcessing,
  )
  const siblings = useMessageListState((state) => message && state.getMessageSiblings?.(message)?.group)
  return (
    <p
      aria-busy={isProcessing}
      data-id={id}
      data-role={message?.role}
      data-model={message?.modelId}
      data-siblings={siblings?.map((sibling) => sibling.id).join(' ')}
    >
      {textOf(parts)}
    </p>
  )
})

const Group = memo(({ group: [, items] }: { group: MessageGroup }) =>
  items.map(({ id }) => <Message key={id} id={id} />),
)

type Engine = ReturnType<typeof useEngine>

function useEngine(topicId: string) {
  const history = useTopicMessages(topicId)
  const runtime = useChatRuntimeState({ topicId, history })
  const actions = useChatWriteActions({ topic: { id: topicId }, history, isTurnActive: runtime.isTurnActive })
  const branches = useTopicBranchActions(topicId)
  const deleteMessages = useMessageDeletion(topicId)
  return { history, runtime, actions, branches, deleteMessages }
}

function List({ topicId, history, runtime }: Pick<Engine, 'history' | 'runtime'> & { topicId: string }) {
  const [topic] = useState(() => ({ id: topicId }) as RendererTopic)
  const value = useConversationListValue({ topic, history, runtime, actions: NO_ACTIONS })
  const groups = useStableGroups(value.state.messages)
  return (
    <MessageListProvider value={value}>
      {groups.map((group) => (
        <Group key={group[0]} group={group} />
      ))}
    </MessageListProvider>
  )
}

function Conversation({ topicId }: { topicId: string }) {
  const engine = useEngine(topicId)
  useEffect(() => {
    chat.engine = engine
  })
  const { isLoading } = engine.history
  return (
    <main data-topic={topicId} aria-busy={isLoading}>
      {!isLoading && <List key={topicId} topicId={topicId} {...engine} />}
    </main>
  )
}

/** Looks with every frame. */
const untilSeen = async (selector: string) => {
  while (!document.querySelector(selector)) await new Promise((resolve) => requestAnimationFrame(resolve))
}

const chat = {
  engine: undefined as Engine | undefined,
  untilSeen,
  show(topicId: string) {
    root.render(<Conversation topicId={topicId} />)
    return untilSeen(`main[data-topic="${topicId}"][aria-busy="false"]`)
  },
}

document.body.replaceChildren()
const root = createRoot(document.body.appendChild(document.createElement('div')))
followDataChanges()
Object.assign(window, { chat, chatIsReady: initI18n() })
