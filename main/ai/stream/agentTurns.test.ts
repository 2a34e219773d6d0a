import { expect, it, vi } from 'vitest'

import type { ChatChunk } from '@shared/ai/chat'
import { buildAgentSessionTopicId } from '@shared/data/agent/topicId'
import type { MessagePart } from '@shared/data/message'
import { testStreams } from '@tests/support/testStreams'

import { agentService } from '../../data/agent/AgentService'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import type { AgentTopics } from './AiStreamManager'
import { nullStreamListener, type StreamListener } from './StreamListener'

/** A runtime of agents whose turns say what the test writes. */
async function testAgent() {
  const { app, manager, window, untilStatus } = await testStreams()
  const topicId = buildAgentSessionTopicId('s1')
  const writers: ReadableStreamDefaultController<ChatChunk>[] = []
  const agents = {
    provider: { name: 'agents', canHandle: () => false, prepareDispatch: vi.fn() },
    willContinueTopic: vi.fn(() => false),
    abortPendingTurn: vi.fn(),
  } satisfies AgentTopics
  manager.registerAgentTopics(agents)
  app.get('AiService').registerAgentTurns({
    openTurnStream: () => new ReadableStream({ start: (writer) => void writers.push(writer) }),
    respondToolApproval: () => false,
  })
  const stored: string[] = []
  const startTurn = async (turnId: string, abortController?: AbortController) => {
    const store: StreamListener = {
      ...nullStreamListener,
      id: 'persistence:test',
      onDone: () => void stored.push(turnId),
      onPaused: () => void stored.push(`${turnId}, paused`),
    }
    manager.startRuntimeTurn({
      topicId,
      modelId: 'claude::opus',
      abortController,
      request: {
        chatId: topicId,
        messageId: turnId,
        runtime: { kind: 'agent-session', sessionId: 's1', turnId },
      },
      listeners: [store],
    })
    const count = writers.length
    await vi.waitFor(() => expect(writers.length).toBeGreaterThan(count))
    return writers.at(-1)!
  }
  return { manager, window, untilStatus, topicId, agents, startTurn, stored }
}

it('goes from turn to turn while its windows stay', async () => {
  const { manager, window, untilStatus, topicId, agents, startTurn, stored } = await testAgent()
  const first = await startTurn('t1')
  expect(await window.ask('ai.stream.attach', { topicId })).toMatchObject({ status: 'attached' })
  first.enqueue({ type: 'start' })
  agents.willContinueTopic.mockReturnValueOnce(true)
  first.close()
  await vi.waitFor(() => expect(stored).toEqual(['t1']))
  expect(window.payloadsOf('ai.stream.done')).toMatchObject([{ anchorMessageId: 't1', isTopicDone: false }])
  // The topic counts as busy until the next turn has come.
  await untilStatus(topicId, 'streaming')

  const second = await startTurn('t2')
  second.enqueue({ type: 'start' })
  second.close()
  await untilStatus(topicId, 'done')
  expect(window.payloadsOf('ai.stream.chunk').map(({ anchorMessageId }) => anchorMessageId)).toEqual([
    't1',
    't2',
  ])
  expect(stored).toEqual(['t1', 't2'])
  await window.ask('ai.stream.abort', { topicId })
  expect(agents.abortPendingTurn).toHaveBeenCalledWith('s1', 'user-requested')

  const error = { name: null, message: 'The agent has no model', stack: null }
  manager.terminateHeldTopicStream(topicId, undefined, error)
  await untilStatus(topicId, 'error')
  expect(window.payloadsOf('ai.stream.error')).toMatchObject([{ error, isTopicDone: true }])
})

it('waits for consent within the running turn', async () => {
  const { manager, untilStatus, topicId, startTurn } = await testAgent()
  const turn = await startTurn('t1')
  turn.enqueue({ type: 'tool-input-available', toolCallId: 'c1', toolName: 'run', input: {} })
  turn.enqueue({ type: 'tool-approval-request', toolCallId: 'c1', approvalId: 'a1' })
  await vi.waitFor(async () =>
    expect((await untilStatus(topicId, 'streaming')).awaitingApprovalAnchors).toHaveLength(1),
  )
  expect(manager.resolveToolApproval(topicId, 'c1')).toBe(true)
  expect(manager.resolveToolApproval(topicId, 'c1')).toBe(false)
  expect((await untilStatus(topicId, 'streaming')).awaitingApprovalAnchors).toEqual([])
})

it('gives way without storing anything', async () => {
  const { manager, topicId, startTurn, stored } = await testAgent()
  const turn = await startTurn('t1')
  const suspended = manager.suspendUnadmittedRuntimeTurn(topicId)
  turn.close()
  await suspended
  expect(stored).toEqual([])
})

it('still has the output of a tool when the turn is long over', async () => {
  const { window } = await testStreams()
  const { id: agentId } = agentService.createAgentWithId('ada', { type: 'claude-code', name: 'Ada' })
  const session = agentSessionService.create({ agentId, name: '', workspace: { type: 'system' } })
  const call = {
    type: 'tool-run',
    toolCallId: 'c1',
    state: 'output-available',
    input: {},
    output: 'All of it',
  }
  const { id: messageId } = agentSessionMessageService.saveMessage({
    sessionId: session.id,
    message: { role: 'assistant', data: { parts: [call as MessagePart] } },
  })
  const address = { topicId: buildAgentSessionTopicId(session.id), messageId, toolCallId: 'c1' }
  expect(await window.ask('ai.tool.get_result', address)).toEqual({ found: true, output: 'All of it' })
})
