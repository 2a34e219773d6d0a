import '@renderer/services/testing'

import type { Assistant } from '@shared/data/assistant'
import type { Topic } from '@shared/data/topic'
import { expect, it } from 'vitest'

import { groupTopicsByAssistant, toAssistantGroupId } from './groups'
import { planTopicMove } from './topicMoves'

const assistants = ['one', 'two', 'none'].map((id) => ({ id, name: id }) as Assistant)
const topic = (id: string, assistantId: string | null, orderKey: string) =>
  ({ id, assistantId, orderKey }) as Topic
const topics = [
  topic('c', 'two', 'a2'),
  topic('b', 'one', 'a1'),
  topic('d', 'two', 'a3'),
  topic('a', 'one', 'a0'),
  topic('lost', 'gone', 'a4'),
  topic('pinned', 'two', 'a5'),
]
const group = (list: readonly Topic[]) =>
  groupTopicsByAssistant({ topics: list, pinnedIds: ['pinned'], assistants, t: (key) => key })
const idsOf = (list: readonly Topic[]) => group(list).ordered.map(({ id }) => id)

it.each([
  ['before an item', 'a', 'd', 'before', 'two', { after: 'c' }, 'pinned b c a d lost'],
  ['before the first', 'a', 'c', 'before', 'two', { before: 'c' }, 'pinned b a c d lost'],
  ['after an item', 'b', 'c', 'after', 'two', { after: 'c' }, 'pinned a c b d lost'],
  ['within its group', 'b', 'a', 'before', 'one', { before: 'a' }, 'pinned b a c d lost'],
  ['over a header', 'c', 'one', 'before', 'one', { after: 'b' }, 'pinned a b c d lost'],
  ['to nobody', 'a', 'none', 'before', 'none', { position: 'last' }, 'pinned b c d a lost'],
] as const)('shows a topic that was dropped %s where it will stand', (_, ...drop) => {
  const [activeId, overId, position, assistantId, anchor, order] = drop
  const overType = topics.some(({ id }) => id === overId) ? 'item' : 'group'
  const targetGroupId = toAssistantGroupId(assistantId)
  const move = planTopicMove(group(topics), { activeId, overId, overType, position, targetGroupId })!
  expect(move.anchor).toEqual(anchor)
  expect(move.assistantId).toBe(move.topic.assistantId === assistantId ? undefined : assistantId)
  expect(idsOf(topics.map((it) => (it === move.topic ? move.shown : it))).join(' ')).toBe(order)
})

it.each(['topic:pinned', 'topic:assistant:unknown'])('moves nothing into the group %s', (targetGroupId) => {
  const drop = { activeId: 'a', overId: 'lost', overType: 'item', position: 'after', targetGroupId } as const
  expect(planTopicMove(group(topics), drop)).toBeNull()
})
