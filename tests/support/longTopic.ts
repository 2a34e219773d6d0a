import type { MessagePart } from '@shared/data/message'
import type Database from 'better-sqlite3'
import { randomUUID } from 'node:crypto'

interface LongTopic {
  name: string
  messages: number
  /** Characters that each answer got from a tool. */
  outputLength?: number
  assistantId?: string
  modelId?: string
}

const PARAGRAPH =
  'And a paragraph that goes on for a while, as answers do, until the line is full and the next one begins. '
const LIST = '- one thing that needs a few more words\n- another one, with `code` in it\n'
const CODE = '```ts\nexport const answer = compute(42)\n```\n'
const TABLE = '| City | People |\n| --- | ---: |\n| Lyon | 522,250 |\n| Nantes | 320,732 |\n'

/** An answer of one to forty blocks, the same one each time. */
function answerOf(number: number): string {
  const blocks = [PARAGRAPH.repeat(1 + (number % 5)), LIST.repeat(1 + (number % 3)), CODE, TABLE]
  const count = 1 + ((number * 7919) % 13) ** 2 / 4
  const text = Array.from({ length: count }, (_, index) => blocks[(number + index) % blocks.length])
  return [`Answer **${number}**.`, ...text].join('\n\n')
}

/** Writes a conversation straight into the database: by way of the program it would take minutes. */
export function addLongTopic(
  database: Database.Database,
  { name, messages, outputLength = 0, assistantId, modelId }: LongTopic,
): { topicId: string; lastMessageId: string } {
  const topicId = randomUUID()
  const now = Date.now()
  const start = now - messages * 1000
  const insert = database.prepare(
    `INSERT INTO message (id, topic_id, parent_id, role, data, status, model_id, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, 'success', ?, ?, ?)`,
  )
  const add = (parentId: string | null, role: string, parts: MessagePart[], at: number) => {
    const id = `${at
      .toString(16)
      .padStart(12, '0')
      .replace(/^(.{8})/, '$1-')}-7${randomUUID().slice(15)}`
    const isAnswer = role === 'assistant'
    insert.run(id, topicId, parentId, role, JSON.stringify({ parts }), isAnswer ? modelId : null, at, at)
    return id
  }
  const output = 'A line that a tool has found.\n'.repeat(Math.ceil(outputLength / 30))
  let lastMessageId = ''
  database.transaction(() => {
    database
      .prepare(
        `INSERT INTO topic (id, name, assistant_id, order_key, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)`,
      )
      .run(topicId, name, assistantId ?? null, `a0${randomUUID().slice(0, 4)}V`, start, now)
    lastMessageId = add(null, 'root', [], start)
    for (let number = 0; number < messages; number++) {
      const isAnswer = number % 2 === 1
      const text: MessagePart = {
        type: 'text',
        text: isAnswer ? answerOf(number) : `Question ${number}?`,
      }
      const call: MessagePart[] =
        isAnswer && outputLength
          ? [
              {
                type: 'dynamic-tool',
                toolName: 'search',
                toolCallId: `call-${number}`,
                state: 'output-available',
                input: { query: `${number}` },
                output,
              },
            ]
          : []
      lastMessageId = add(
        lastMessageId,
        isAnswer ? 'assistant' : 'user',
        [...call, text],
        start + number * 1000,
      )
    }
    database.prepare('UPDATE topic SET active_node_id = ? WHERE id = ?').run(lastMessageId, topicId)
  })()
  return { topicId, lastMessageId }
}
