import '@renderer/services/testing'

import { memo, Profiler } from 'react'
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderUi } from '@renderer/components/kit/testing'
import { MessageListProvider } from '@renderer/components/message-list'
import { useChatRuntimeState } from '@renderer/conversation/actions/useChatRuntimeState'
import { MODEL, ScriptedTopic, serveTopics, storedMessage } from '@renderer/conversation/testing'
import { useTopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'
import type { RendererTopic } from '@renderer/hooks/topics'

import { MessageContent, type ShownMessage } from '.'

/** How often each message was drawn. */
const draws = new Map<string, number>()
const count = (id: string) => void draws.set(id, (draws.get(id) ?? 0) + 1)

const Message = memo(function Message({ message }: { message: ShownMessage }) {
  return (
    <Profiler id={message.id} onRender={count}>
      <article data-id={message.id}>
        <MessageContent message={message} />
      </article>
    </Profiler>
  )
})

const ACTIONS = {}

function Conversation({ topic }: { topic: RendererTopic }) {
  const history = useTopicMessages(topic.id)
  const runtime = useChatRuntimeState({ topicId: topic.id, history })
  const value = useConversationListValue({ topic, history, runtime, actions: ACTIONS })
  return (
    <MessageListProvider value={value}>
      {value.state.messages.map((message) => (
        <Message key={message.id} message={message} />
      ))}
    </MessageListProvider>
  )
}

/** Where each line of the answer stands, as soon as it is there, and whether it ever stands elsewhere. */
function watchPlaces(answer: Element) {
  const places = new Map<Element, number>()
  const jumps: string[] = []
  let frame = 0
  const look = () => {
    const { top } = answer.getBoundingClientRect()
    for (const line of answer.querySelectorAll('button, p, [role=status]')) {
      const place = middleOf(line) - Math.round(top)
      const before = places.get(line)
      places.set(line, place)
      // A block may come in from a few pixels below.
      if (before !== undefined && Math.abs(place - before) > 4)
        jumps.push(`${line.textContent}: ${before} → ${place}`)
    }
    frame = requestAnimationFrame(look)
  }
  look()
  return { jumps, stop: () => cancelAnimationFrame(frame) }
}

const middleOf = (element: Element) => {
  const { top, height } = element.getBoundingClientRect()
  return Math.round(top + height / 2)
}

it.each([
  ['folded', false],
  ['in full', true],
])('grows to its end without moving what stands there, its thoughts %s', async (_name, isUnfolded) => {
  const messages = Array.from({ length: 20 }, (_, index) =>
    storedMessage(`m${index}`, {
      role: index % 2 ? 'assistant' : 'user',
      parentId: index ? `m${index - 1}` : 'root',
      ...(index === 19 && {
        data: { parts: [] },
        status: 'pending',
        modelId: MODEL,
        createdAt: new Date().toISOString(),
      }),
    }),
  )
  const topic = new ScriptedTopic(messages)
  serveTopics(topic)
  await renderUi(<Conversation topic={{ id: topic.id } as RendererTopic} />)
  await expect.element(page.getByText('m18')).toBeInTheDocument()
  topic.begin('m19')

  const answer = document.querySelector('[data-id=m19]')!
  const says = (words: string) => vi.waitFor(() => expect(answer.textContent).toContain(words))
  const { jumps, stop } = watchPlaces(answer)
  await says('Preparing')
  const firstLine = middleOf(answer.querySelector('[role=status]')!)
  draws.clear()

  topic.send(
    { type: 'reasoning-start', id: 'r' },
    { type: 'reasoning-delta', id: 'r', delta: 'They ask for a capital. It' },
  )
  await says('They ask for a capital.')
  const process = answer.querySelector('button')!
  expect(middleOf(process)).toBe(firstLine)
  if (isUnfolded) process.click()
  topic.send({ type: 'reasoning-end', id: 'r' })
  topic.say('It is ')
  await says('It is')
  const blocks = [...answer.querySelectorAll('.markdown')]
  expect(blocks).toHaveLength(isUnfolded ? 2 : 1)
  for (const word of 'Paris, the city of light, and has been since 987.\n\nAsk on!'.match(/\S+\s*/g)!) {
    topic.say(word)
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
  await says('Ask on!')
  const { height } = answer.getBoundingClientRect()
  expect([...draws.keys()]).toEqual(['m19'])

  topic.send({ type: 'text-end', id: '0' })
  topic.end()
  topic.store([
    { type: 'reasoning', text: 'They ask for a capital. It', state: 'done' },
    {
      type: 'text',
      text: 'It is Paris, the city of light, and has been since 987.\n\nAsk on!',
      state: 'done',
    },
  ])
  await says('Thinking')
  await new Promise((resolve) => setTimeout(resolve, 300))
  stop()
  expect(jumps).toEqual([])
  expect(answer.getBoundingClientRect().height).toBe(height)
  expect(answer.querySelector('button')).toBe(process)
  expect(process.ariaExpanded).toBe(String(isUnfolded))
  expect(blocks.every((block) => block.isConnected)).toBe(true)
})
