import { mainProcess } from '@renderer/services/testing'

import type { MessagePart } from '@shared/data/message'
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { streamDispatchService } from '../stream/StreamDispatchService'
import { ScriptedTopic, serveTopics, storedMessage } from '../testing'
import { useTopicMessages } from '../tree/useTopicMessages'
import { editMessage } from './editMessage'
import { useChatRuntimeState } from './useChatRuntimeState'
import { useToolApprovalBridge } from './useToolApprovalBridge'

it('changes only its own part of a message, also when others write at the same time', async () => {
  let parts: MessagePart[] = [{ type: 'text', text: 'code' }]
  mainProcess.serve('GET', '/messages/a', () => ({ data: { parts } }))
  mainProcess.serve('PATCH', '/messages/a', ({ body }) => {
    parts = (body as { data: { parts: MessagePart[] } }).data.parts
  })
  const translation: MessagePart = { type: 'data-translation', data: { content: 'b', targetLanguage: 'de' } }
  await Promise.all([
    editMessage('a', (stored) => [...stored, translation]),
    editMessage('a', (stored) =>
      stored.map((part) => (part.type === 'text' ? { ...part, text: 'better code' } : part)),
    ),
    editMessage('a', (stored) => stored),
  ])
  expect(parts).toEqual([{ type: 'text', text: 'better code' }, translation])
  expect(mainProcess.requests.filter(({ method }) => method === 'PATCH')).toHaveLength(2)
})

it('says when a decision about a tool did not arrive', async () => {
  const answer = vi.fn((_input: object) => ({ ok: true }))
  mainProcess.answer('ai.tool.respond_approval', answer)
  const { result } = await renderHook(() => useToolApprovalBridge('t'))
  const decision = { match: { approvalId: 'ask', messageId: 'a' }, approved: true }
  await result.current(decision)
  expect(answer).toHaveBeenCalledWith({ approvalId: 'ask', approved: true, topicId: 't', anchorId: 'a' })
  answer.mockReturnValueOnce({ ok: false })
  await expect(result.current(decision)).rejects.toThrow('Main rejected the tool-approval decision')
})

it('shows a turn that was opened elsewhere in the window', async () => {
  const topic = new ScriptedTopic([storedMessage('q')])
  serveTopics(topic)
  const { result } = await renderHook(() => {
    const history = useTopicMessages(topic.id)
    useChatRuntimeState({ topicId: topic.id, history })
    return history.uiMessages.map(({ id }) => id)
  })
  await vi.waitFor(() => expect(result.current).toEqual(['q']))
  const reserved = { id: 'a', role: 'assistant', parts: [], metadata: { parentId: 'q', status: 'pending' } }
  mainProcess.answer('ai.stream.open', () => ({ mode: 'started', reservedMessages: [reserved] }))
  streamDispatchService.dispatch(topic.id, { topicId: topic.id, trigger: 'regenerate-message' })
  await vi.waitFor(() => expect(result.current).toEqual(['q', 'a']))
})
