import { expect, it } from 'vitest'

import { testApp } from '@tests/support/testApp'

import { AssistantDataService } from '../../assistant/AssistantDataService'
import { MessageService } from '../../message/MessageService'
import { TopicService } from '../../topic/TopicService'
import { AiUsageRecordService } from '../../usage/AiUsageRecordService'
import { testMigration } from '../testMigration'
import { AiUsageRecordMigrator } from './AiUsageRecordMigrator'
import { ChatMigrator } from './ChatMigrator'

const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
const [WEATHER, ORPHAN] = [uuid(1), uuid(2)]

/** Answers at the same moment, as several models give them. */
const answer = (id: number, text: string, more = {}) => ({
  id: uuid(id),
  role: 'assistant',
  askId: uuid(10),
  createdAt: '2024-05-01T10:00:00.000Z',
  model: { id: text, name: `Model ${text}`, provider: 'p' },
  blocks: [`block-${text}`],
  ...more,
})
const block = (text: string) => ({ id: `block-${text}`, type: 'main_text', content: text })

const old = {
  reduxState: {
    assistants: {
      assistants: [
        {
          id: 'old assistant',
          name: 'Ada',
          emoji: '🦉',
          topics: [
            { id: WEATHER, name: 'Weather', createdAt: '2024-05-01T09:00:00.000Z' },
            { id: 'old topic', name: 'Empty' },
          ],
        },
      ],
      defaultAssistant: { id: 'default', topics: [{ id: WEATHER, name: 'Not this' }] },
    },
  },
  dexieExport: {
    message_blocks: [
      block('Will it rain?'),
      block('never'),
      { id: 'block-odd#name', type: 'main_text', content: 'odd#name' },
      block('perhaps'),
      block('Sure?'),
      { ...block('perhaps'), content: 'certainly' },
    ],
    topics: [
      {
        id: WEATHER,
        messages: [
          {
            id: uuid(10),
            role: 'user',
            createdAt: '2024-05-01T10:00:00.000Z',
            blocks: ['block-Will it rain?'],
          },
          answer(13, 'never', { usage: { prompt_tokens: 5, cost: 0.25 } }),
          answer(12, 'perhaps', { foldSelected: true, status: 'processing', usage: { total_tokens: 3.4 } }),
          answer(11, 'odd#name', { usage: { total_tokens: -1 } }),
          7,
          {
            id: uuid(14),
            role: 'user',
            createdAt: '2024-05-01T10:01:00.000Z',
            blocks: ['block-Sure?', 'gone'],
          },
        ],
      },
      { id: ORPHAN, messages: [{ id: uuid(10), role: 'user', content: 'Who am I?', blocks: [] }] },
      { id: 'old topic', messages: 'none' },
      null,
    ],
  },
}

it('brings back topics with their branches, assistants and usage, whatever lies between', async () => {
  await using _ = await testApp({ services: {} })
  const migration = testMigration()
  const { database, ids } = migration
  const { id: assistantId } = new AssistantDataService(database).create({ name: 'Ada' })
  ids.set('assistant', 'old assistant', assistantId)
  const { skipped, warned } = await migration.run(new ChatMigrator(), old)
  expect(skipped).toEqual(['damaged: Weather', 'damaged: '])
  expect(warned).toEqual(['unusable_model: odd#name', 'incomplete_message: Weather'])

  const { items: topics } = new TopicService(database).listByCursor()
  expect(topics.map((topic) => [topic.name, topic.assistantId])).toEqual([
    ['Weather', assistantId],
    ['Empty', assistantId],
    ['Who am I?', null],
  ])
  expect(ids.get('topic', 'old topic')).toBe(topics[1]!.id)

  const messages = new MessageService(database)
  const page = messages.getBranchMessages(WEATHER, { includeSiblings: true })
  const textOf = ({ data }: { data: { parts: object[] } }) =>
    data.parts.map((part) => (part as { text: string }).text)
  expect(page.items.map(({ message }) => textOf(message))).toEqual([
    ['Will it rain?'],
    ['certainly'],
    ['Sure?'],
  ])
  const { message: shown, siblingsGroup } = page.items[1]!
  expect(siblingsGroup!.map(textOf)).toEqual([['never'], ['odd#name']])
  expect(shown).toMatchObject({
    status: 'paused',
    modelId: 'p::perhaps',
    messageSnapshot: { id: assistantId, name: 'Ada', emoji: '🦉', model: { name: 'Model perhaps' } },
  })

  await migration.run(new AiUsageRecordMigrator(), old)
  const usage = new AiUsageRecordService(database)
  const { items: records } = await usage.list({})
  expect(records.map(({ modelId, totalTokens, cost }) => [modelId, totalTokens, cost])).toEqual([
    ['perhaps', 3, null],
    ['never', null, 0.25],
  ])
})
