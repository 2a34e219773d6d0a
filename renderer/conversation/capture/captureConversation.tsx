import { type AgentSession, buildAgentSessionTopicId } from '@shared/data/agent'
import type { MessagePart } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import { toError } from '@shared/utils/errorMessage'
import { type ReactNode, useEffect, useRef, useState } from 'react'

import { createPopup, type PopupComponentProps } from '@renderer/components/kit'
import {
  groupMessageListItems,
  MessageContentProvider,
  type MessageListItem,
  type PartsByMessageId,
  toLetters,
  useMessageListRenderConfig,
} from '@renderer/components/message-list'
import { MessageGroupLayer } from '@renderer/components/message-list/group/MessageGroupLayer'
import { DrawsWholeContext } from '@renderer/components/message/DrawsWholeContext'
import { toAgentSessionUIMessage } from '@renderer/hooks/agents'
import i18n from '@renderer/i18n'
import { captureScrollable } from '@renderer/services/images'
import { toMessageListItem, type UiMessage } from '@renderer/services/messages/messageListItem'

import { readAgentSessionMessages } from '../export'
import {
  isRenderableConversationMessage,
  projectBranchMessagesToUI,
  uiMessagesToPartsMap,
} from '../tree/messageTree'
import { TopicBranch } from '../tree/TopicBranch'
import { type CaptureAction, sharePicture } from './sharePicture'
import { untilDrawn } from './untilDrawn'

export const captureTopic = (topic: Topic, action: CaptureAction): Promise<void> =>
  sharePicture(
    topic.name || i18n.t('chat.conversation.new'),
    () => readTopic(topic).then(takePicture),
    action,
  )

export const captureAgentSession = (session: AgentSession, action: CaptureAction): Promise<void> =>
  sharePicture(
    session.name || i18n.t('agent.session.new'),
    () => readSession(session).then(takePicture),
    action,
  )

export const captureMessage = (message: MessageListItem, parts: MessagePart[], name: string): Promise<void> =>
  sharePicture(name, () => takePicture({ messages: [message], parts: { [message.id]: parts } }), 'export')

interface Content {
  messages: readonly MessageListItem[]
  parts: PartsByMessageId
}

async function readTopic(topic: Topic): Promise<Content> {
  const branch = new TopicBranch(topic.id)
  await branch.refresh()
  if (branch.view.error) throw branch.view.error
  await branch.loadAll()
  return contentOf(projectBranchMessagesToUI(branch.view.items), topic.id, topic.assistantId)
}

async function readSession({ id, agentId }: AgentSession): Promise<Content> {
  const stored = await readAgentSessionMessages(id)
  return contentOf(stored.map(toAgentSessionUIMessage), buildAgentSessionTopicId(id), agentId)
}

function contentOf(all: readonly UiMessage[], topicId: string, assistantId: string | null): Content {
  const messages = all.filter(isRenderableConversationMessage)
  const place = { topicId, assistantId: assistantId ?? '' }
  return {
    messages: messages.map((message) => toMessageListItem(message, place)),
    parts: uiMessagesToPartsMap(messages),
  }
}

async function takePicture(content: Content): Promise<HTMLCanvasElement> {
  const result = await HiddenConversation.show(content)
  if (result instanceof HTMLCanvasElement) return result
  throw result ?? new Error(i18n.t('message.error.unknown'))
}

/** No browser draws a higher picture. */
const MAX_HEIGHT = 32_767
/** So many at once, so that the window goes on meanwhile. */
const SLICE = 8

type ConversationPictureProps = PopupComponentProps<HTMLCanvasElement | Error> & Content

/** All messages as the list shows them, beside the window, until their picture is taken. */
function ConversationPicture({ messages, parts, open, resolve }: ConversationPictureProps) {
  const host = useRef<HTMLDivElement>(null)
  const [groups] = useState(() => [...groupMessageListItems(messages)])
  const [count, setCount] = useState(SLICE)
  const { renderConfig } = useMessageListRenderConfig()
  useEffect(() => {
    const element = host.current
    if (!element) return
    if (element.scrollHeight > MAX_HEIGHT) {
      resolve(new Error(i18n.t('message.error.dimension_too_large')))
    } else if (count < groups.length) {
      const frame = requestAnimationFrame(() => setCount(count + SLICE))
      return () => cancelAnimationFrame(frame)
    } else {
      untilDrawn(element)
        .then(() => captureScrollable({ current: element }))
        .then(resolve)
        .catch((error: unknown) => resolve(toError(error)))
    }
    return undefined
  }, [groups, count, resolve])
  if (!open) return null
  return (
    <HiddenHost>
      <MessageContentProvider messages={messages} partsByMessageId={parts} renderConfig={renderConfig}>
        <DrawsWholeContext value>
          {/* Without the attribute it would leave out what is out of sight, and diagrams would never be drawn. */}
          <div
            ref={host}
            data-whole
            className="space-y-6 bg-background py-6 text-foreground"
            style={toLetters(renderConfig)}
          >
            {groups.slice(0, count).map((group) => (
              <MessageGroupLayer key={group[0]} group={group} layout="vertical" onLayoutChange={ignore} />
            ))}
          </div>
        </DrawsWholeContext>
      </MessageContentProvider>
    </HiddenHost>
  )
}

const ignore = () => {}
const HiddenConversation = createPopup(ConversationPicture)

/** In the chat the buttons keep messages apart. */
const HiddenHost = ({ children }: { children: ReactNode }) => (
  <div
    aria-hidden
    inert
    data-ui="chat.message-image-capture-host"
    className="fixed top-0 -left-[10000px] h-px w-240 overflow-hidden [&_.code-bar_button]:hidden [&_[data-layout]]:gap-y-6 [&_[data-ui~='chat.group-menu-bar']]:hidden [&_[data-ui~='chat.message-toolbar']]:hidden"
  >
    {children}
  </div>
)
