import type { AgentSession } from '@shared/data/agent'
import {
  getPartParentToolCallId,
  isDeferredToolOutput,
  isToolUIPart,
  type MessagePart,
  stripPartParentToolMetadata,
  type ToolPart,
} from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'
import { GitBranchIcon } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import {
  type MessageListActions,
  MessageListProvider,
  useMessageListCapabilities,
} from '@renderer/components/message-list'
import { MessageList } from '@renderer/components/message-list/MessageList'
import { EmptyState } from '@renderer/components/kit'
import { isBackgroundAgentOutput } from '@renderer/components/message/tools/toolOutputs'
import { useToolResult } from '@renderer/components/message/tools/useToolResult'
import { openCitationsPanel } from '@renderer/conversation/actions/contentActions'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { useSessionTopic } from '../useSessionTopic'
import { CommandOutput, findOutputFile } from './CommandOutput'
import { type ToolFlow, usePaneActions } from './SessionRightPane'
import { useLiveMessages } from './useLiveMessages'

interface FlowPanelProps {
  session: AgentSession
  flow: ToolFlow
}

/** What a helper was told, and what it says and does. */
export function FlowPanel({ session, flow }: FlowPanelProps) {
  const { t } = useTranslation()
  const messages = useLiveMessages(session.id)
  const call = findCall(messages, flow.toolCallId)
  const output = useWholeOutput(call)
  const projected = useMemo(() => {
    const own = projectFlow(messages, flow.toolCallId)
    const text = isBackgroundAgentOutput(output) ? undefined : textFromContent(output)
    // Of old helpers only what they have answered is kept.
    const isTold = own.some(({ role }) => role === 'assistant')
    return isTold || !text ? own : [...own, answerOf(flow.toolCallId, text)]
  }, [messages, flow.toolCallId, output])
  const outputFile = findOutputFile(output)
  if (outputFile) {
    const { command } = call!.input as { command: string }
    return <CommandOutput command={command} file={outputFile} />
  }
  if (projected.length === 0) {
    return (
      <EmptyState
        icon={GitBranchIcon}
        title={flow.title || t('agent.right_pane.flow.no_messages.title')}
        description={t('agent.right_pane.flow.no_messages.description')}
      />
    )
  }
  return (
    <div data-ui="agents.agent-flow-right-panel" className="flex h-full flex-col">
      <FlowMessages session={session} messages={projected} />
    </div>
  )
}

const findCall = (messages: readonly UiMessage[], toolCallId: string): ToolPart | undefined =>
  messages
    .flatMap(({ parts = [] }) => parts)
    .find((part): part is ToolPart => isToolUIPart(part) && part.toolCallId === toolCallId)

/** Large outputs are read when they are looked at. */
function useWholeOutput(call: ToolPart | undefined): unknown {
  const output = call && 'output' in call ? call.output : undefined
  const isDeferred = isDeferredToolOutput(output)
  const { data } = useToolResult(isDeferred ? output.$deferredToolResult : undefined)
  return isDeferred ? data?.output : output
}

const answerOf = (toolCallId: string, text: string): UiMessage => ({
  id: `${toolCallId}:answer`,
  role: 'assistant',
  parts: [{ type: 'text', text }],
})

/** What a tool was told or has answered, as far as people can read it. */
export function textFromContent(content: unknown): string | undefined {
  if (typeof content === 'string') return content.trim() || undefined
  if (Array.isArray(content)) {
    const texts = content.map((item: unknown) => (isRecord(item) ? item['text'] : item))
    return (
      texts
        .filter((text) => typeof text === 'string' && text)
        .join('\n')
        .trim() || undefined
    )
  }
  if (!isRecord(content)) return undefined
  for (const field of ['content', 'result', 'message', 'text', 'prompt']) {
    const text = textFromContent(content[field])
    if (text) return text
  }
  const json = JSON.stringify(content, null, 2)
  return json === '{}' ? undefined : json
}

const READ_ONLY = { selectionLayer: false, hidesFooters: true }
const NO_RUNTIME = { activeExecutions: [], awaitingApprovalAnchors: [] }

function FlowMessages({ session, messages }: { session: AgentSession; messages: UiMessage[] }) {
  const topic = useSessionTopic(session)
  const paneActions = usePaneActions()
  const { actions: common, state: commonState } = useMessageListCapabilities()
  const actions = useMemo<MessageListActions>(
    () => ({ ...common, openCitationsPanel, ...paneActions }),
    [common, paneActions],
  )
  const history = useMemo(() => ({ uiMessages: messages, siblingsMap: {}, hasOlder: false }), [messages])
  const state = useMemo(
    () => ({
      ...commonState,
      // The live parts of these messages are those of the answer around them, too.
      partsByMessageId: Object.fromEntries(messages.map(({ id, parts }) => [id, parts ?? []])),
      streamingLayers: undefined,
    }),
    [commonState, messages],
  )
  const value = useConversationListValue({
    topic,
    history,
    runtime: NO_RUNTIME,
    actions,
    state,
    meta: READ_ONLY,
  })
  return (
    <MessageListProvider value={value}>
      <MessageList />
    </MessageListProvider>
  )
}

/** The messages keep their ids, by which large outputs are found. */
function projectFlow(messages: readonly UiMessage[], toolCallId: string): UiMessage[] {
  const projected: UiMessage[] = []
  for (const message of messages) {
    const parts = message.parts ?? []
    const call = parts.find((part) => isToolUIPart(part) && part.toolCallId === toolCallId)
    const input = call && 'input' in call && isRecord(call.input) ? call.input : {}
    const prompt = input['prompt'] ?? input['command']
    if (typeof prompt === 'string') {
      projected.push({
        id: `${toolCallId}:prompt`,
        role: 'user',
        parts: [{ type: 'text', text: prompt }],
      })
    }
    const own = parts.filter((part) => getPartParentToolCallId(part) === toolCallId).map(strip)
    if (own.length > 0)
      projected.push({ ...message, metadata: { ...message.metadata, stats: undefined }, parts: own })
  }
  return projected
}

const stripped = new WeakMap<MessagePart, MessagePart>()

/** The same part each time, so that it isn't drawn again. */
function strip(part: MessagePart): MessagePart {
  const known = stripped.get(part) ?? stripPartParentToolMetadata(part)
  stripped.set(part, known)
  return known
}
