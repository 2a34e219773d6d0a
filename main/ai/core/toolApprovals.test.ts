import { beforeEach, expect, it, onTestFinished } from 'vitest'

import type { MessagePart } from '@shared/data/message'
import { testAi } from '@tests/support/testAi'

import { messageService } from '../../data/message/MessageService'
import { topicService } from '../../data/topic/TopicService'
import type { TopicTurns } from './toolApprovals'

type Turn = Parameters<TopicTurns['continueTurn']>[0]

let respond: (approvalId: string, windowId?: string | null) => Promise<boolean>
let anchorId: string
let isLive: boolean
let turns: Turn[]
let continues: () => boolean

/** An answer with two calls that wait for consent. */
beforeEach(async () => {
  const { ai } = await testAi()
  const { id: topicId } = topicService.create({ name: 'Talk' })
  const call = (id: string) =>
    ({
      type: 'tool-pay',
      toolCallId: id,
      state: 'approval-requested',
      input: {},
      approval: { id },
    }) as unknown as MessagePart
  const { placeholders } = messageService.createUserMessageWithPlaceholders({
    topicId,
    userMessage: { mode: 'new', data: { parts: [{ type: 'text', text: 'Pay!' }] } },
    placeholders: [{ role: 'assistant', status: 'pending', data: { parts: [call('a'), call('b')] } }],
  })
  anchorId = placeholders[0]!.id
  isLive = false
  turns = []
  continues = () => true
  const stop = ai.registerTopicTurns({
    isAnswering: () => isLive,
    continueTurn: async (turn) => {
      turns.push(turn)
      return continues()
    },
  })
  onTestFinished(stop)
  respond = async (approvalId, windowId = 'window') => {
    const { ok } = await ai.respondToolApproval({ approvalId, approved: true, topicId, anchorId }, windowId)
    return ok
  }
})

const states = () => messageService.getById(anchorId).data.parts.map((part) => 'state' in part && part.state)

it('lets the turn go on once every call is answered', async () => {
  expect(await respond('a')).toBe(true)
  expect(turns).toEqual([])
  expect(await respond('b')).toBe(true)
  expect(turns).toMatchObject([{ parentAnchorId: anchorId, windowId: 'window' }])
  expect(states()).toEqual(['approval-responded', 'approval-responded'])
})

it('keeps the question open while the answer is still being written', async () => {
  isLive = true
  expect(await respond('a')).toBe(false)
  expect(states()).toEqual(['approval-requested', 'approval-requested'])
})

it.each([
  ['was refused', () => false],
  [
    'failed',
    () => {
      throw new Error('Busy')
    },
  ],
])('takes the same answer again when the turn %s', async (_what, refuse) => {
  await respond('a')
  continues = refuse
  expect(await respond('b')).toBe(false)
  continues = () => true
  expect(await respond('b')).toBe(true)
  expect(turns).toHaveLength(2)
})

it('knows nothing of messages that are gone', async () => {
  messageService.delete(anchorId)
  expect(await respond('a')).toBe(false)
})
