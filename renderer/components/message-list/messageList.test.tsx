import '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { memo } from 'react'
import { beforeEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'

import { useChatRuntimeState } from '@renderer/conversation/actions/useChatRuntimeState'
import { executionStreamOverlayService } from '@renderer/conversation/stream/ExecutionStreamOverlayService'
import { MODEL, ScriptedTopic, serveTopics, storedMessage } from '@renderer/conversation/testing'
import { useTopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'
import type { RendererTopic } from '@renderer/hooks/topics'

import {
  type MessageGroup,
  MessagePartsScopeProvider,
  MessageListProvider,
  useMessageListState,
  useMessageParts,
  useStableGroups,
} from '.'

const ACTIONS = {}

/** How often each message and the whole page were drawn, and what each shows. */
const draws = new Map<string, number>()
const shown = new Map<string, MessagePart[]>()
const count = (name: string) => draws.set(name, (draws.get(name) ?? 0) + 1)
beforeEach(() => draws.clear())

const Message = memo(function Message({ id }: { id: string }) {
  const parts = useMessageParts(id)
  const isProcessing = useMessageListState((state) => {
    const message = state.messages.find((item) => item.id === id)
    return message && state.getMessageActivityState(message).isProcessing
  })
  count(id)
  shown.set(id, parts)
  return (
    <p aria-busy={isProcessing} data-id={id}>
      {parts.map((part) => (part.type === 'text' ? part.text : part.type))}
    </p>
  )
})

const Group = memo(function Group({ group: [key, items] }: { group: MessageGroup }) {
  count(`group ${key}`)
  return items.map(({ id }) => <Message key={id} id={id} />)
})

function List({
  topic,
  history,
  runtime,
}: Pick<Parameters<typeof useConversationListValue>[0], 'topic' | 'history' | 'runtime'>) {
  const value = useConversationListValue({ topic, history, runtime, actions: ACTIONS })
  const groups = useStableGroups(value.state.messages)
  return (
    <MessageListProvider value={value}>
      {groups.map((group) => (
        <Group key={group[0]} group={group} />
      ))}
    </MessageListProvider>
  )
}

function Conversation({ topic }: { topic: RendererTopic }) {
  count('page')
  const history = useTopicMessages(topic.id)
  const runtime = useChatRuntimeState({ topicId: topic.id, history })
  return <List topic={topic} history={history} runtime={runtime} />
}

it('draws nothing but the answer while it comes, and not even that when it is stored', async () => {
  const messages = Array.from({ length: 500 }, (_, index) =>
    storedMessage(`m${index}`, {
      role: index % 2 ? 'assistant' : 'user',
      parentId: index ? `m${index - 1}` : 'root',
      ...(index === 499 && { data: { parts: [] }, status: 'pending', modelId: MODEL }),
    }),
  )
  const topic = new ScriptedTopic(messages)
  serveTopics(topic)
  const screen = await render(<Conversation topic={{ id: topic.id } as RendererTopic} />)
  await expect.element(screen.getByText('m498')).toBeInTheDocument()
  topic.begin('m499')
  topic.say('Hello')
  await expect.element(screen.getByText('Hello')).toHaveAttribute('aria-busy', 'true')

  draws.clear()
  for (let piece = 0; piece < 50; piece += 1) {
    topic.say(' x')
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
  const text = `Hello${' x'.repeat(50)}`
  await expect.element(screen.getByText(text)).toBeInTheDocument()
  expect([...draws.keys()]).toEqual(['m499'])
  expect(draws.get('m499')).toBeLessThanOrEqual(51)

  topic.send({ type: 'text-end', id: '0' })
  await vi.waitFor(() => expect(shown.get('m499')).toMatchObject([{ state: 'done' }]))
  const [part] = shown.get('m499')!
  topic.end()
  topic.store([{ type: 'text', text, state: 'done' }])
  await expect.element(screen.getByText(text)).toHaveAttribute('aria-busy', 'false')
  expect(shown.get('m499')).toEqual([part])
  expect(shown.get('m499')![0]).toBe(part)
  expect([...draws.keys()].filter((name) => /^m\d/.test(name))).toEqual(['m499'])
})

it('shows no answer that comes on another branch', async () => {
  const topic = new ScriptedTopic([storedMessage('q')])
  serveTopics(topic)
  const screen = await render(<Conversation topic={{ id: topic.id } as RendererTopic} />)
  await expect.element(screen.getByText('q')).toBeInTheDocument()
  topic.begin('elsewhere')
  topic.say('Hello')
  await vi.waitFor(() =>
    expect(executionStreamOverlayService.getView(topic.id).liveAssistants).toHaveLength(1),
  )
  expect(screen.container.textContent).toBe('q')
})

it('tells a view the parts that stand nearest to it', async () => {
  const parts = (text: string): MessagePart[] => [{ type: 'text', text }]
  const Parts = ({ id }: { id: string }) => (
    <p>{useMessageParts(id).map((part) => ('text' in part ? part.text : ''))}</p>
  )
  const screen = await render(
    <MessagePartsScopeProvider messageId="a" parts={parts('item a')}>
      <MessagePartsScopeProvider messageId="c" parts={parts('item c')}>
        <Parts id="a" />
        <Parts id="c" />
      </MessagePartsScopeProvider>
    </MessagePartsScopeProvider>,
  )
  expect(screen.container.textContent).toBe('item aitem c')
})
