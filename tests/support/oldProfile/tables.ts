import { OLD, timeText } from './ids.ts'

/** A number: so many more messages. */
export type OldProfileSize = 'empty' | 'small' | number

export const TINY_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/** As its records name them; `oldFiles.ts` puts them there. */
const file = (id: string, ext: string, origin_name: string, size: number) => ({
  id,
  name: id + ext,
  origin_name,
  path: `/home/me/old/Data/Files/${id}${ext}`,
  size,
  ext,
  created_at: timeText(),
})

export const oldFiles = {
  pdf: file(OLD.pdf, '.pdf', 'Timetable 100% #1.pdf', 9),
  picture: file(OLD.picture, '.png', 'Station.png', 70),
  painted: file(OLD.painted, '.png', 'painted.png', 70),
  withoutExtension: file('0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0008', '', 'README', -1),
  gone: file('0b6f1a52-6d0e-4d0b-9c56-0a4b7a1c0009', '.txt', 'gone.txt', 5),
}

const glm = { id: 'glm-4', provider: 'zhipu', name: 'GLM 4', group: 'GLM' }
const odd = { id: 'strange#model', provider: 'zhipu', name: 'Strange', group: 'GLM' }

interface OldMessage extends Record<string, unknown> {
  id: string
  topicId: string
  blocks: Record<string, unknown>[]
}

let minutes = 0

function message(id: string, role: string, more: object, ...blocks: Record<string, unknown>[]): OldMessage {
  const own = { id, role, topicId: OLD.topic, assistantId: OLD.assistant, status: 'success' }
  return { ...own, createdAt: timeText((minutes += 1)), ...more, blocks }
}

/** A block that its message names and no table has. */
const LOST = {}

const usage = { prompt_tokens: 12, completion_tokens: 34, total_tokens: 46 }
const metrics = { time_first_token_millsec: 200, time_completion_millsec: 900 }
const isAnswer = { model: glm, usage, metrics }

/** A question with three answers, the conversation going on below the second. */
const topic = {
  id: OLD.topic,
  messages: [
    message(
      'q1',
      'user',
      {},
      { content: 'Which night trains go to Vienna?' },
      { type: 'file', file: oldFiles.pdf },
    ),
    message('a1', 'assistant', { ...isAnswer, askId: 'q1' }, { content: 'The sleeper from Hamburg.' }),
    message(
      'a2',
      'assistant',
      { ...isAnswer, askId: 'q1', foldSelected: true },
      { type: 'thinking', content: 'Vienna lies in Austria.' },
      {
        type: 'tool',
        metadata: {
          call: {
            tool: { name: 'find_trains', type: 'mcp' },
            arguments: { to: 'Vienna' },
            response: 'NJ 491',
          },
        },
      },
      { content: 'Nightjet 491 does.' },
      {
        type: 'citation',
        response: { results: [{ url: 'https://example.com/nj', title: 'Nightjet' }], source: 'websearch' },
      },
      { type: 'image', url: `data:image/png;base64,${TINY_PNG}` },
      { type: 'code', content: 'print("train")', language: 'python' },
      { type: 'hologram', content: 'Of a kind that nobody knows' },
    ),
    message(
      'a3',
      'assistant',
      { ...isAnswer, model: odd, askId: 'q1', usage: { total_tokens: 1.5 } },
      { content: 'None that I know.' },
    ),
    message(
      'q2',
      'user',
      {},
      { content: 'Does it have a dining car?' },
      { type: 'image', file: oldFiles.picture },
    ),
    message(
      'a4',
      'assistant',
      { ...isAnswer, askId: 'q2', status: 'pending' },
      { content: 'Breakfast is' },
      LOST,
    ),
  ],
}

const oddTopic = {
  id: OLD.oddTopic,
  messages: [
    message('twice', 'user', { topicId: OLD.oddTopic }, { content: 'Upper or lower berth?' }),
    message('twice', 'assistant', { ...isAnswer, topicId: OLD.oddTopic }, { content: 'Lower.' }),
  ],
}

/** What its window kept in tables. Odd records stand last. */
export function* makeTables(size: OldProfileSize): Generator<[table: string, records: unknown[]]> {
  const isEmpty = size === 'empty'
  const some = (records: unknown[]) => (isEmpty ? [] : records)
  // The last can't be written as JSON.
  yield [
    'settings',
    some([
      { id: 'some-setting', value: true },
      { id: 'odd', value: 7n },
    ]),
  ]
  yield* splitTopics(isEmpty ? [] : [topic, oddTopic])
  yield ['files', some(Object.values(oldFiles))]
  yield [
    'knowledge_notes',
    some([{ id: OLD.note, content: '# Packing\n\nTake a blanket.', sourceUrl: 'Packing.md' }]),
  ]
  yield [
    'translate_languages',
    some([
      { id: 'l1', langCode: 'sv-se', value: 'Swedish', emoji: '🇸🇪' },
      { id: 'l2', langCode: 'nonsense!', value: 'Nonsense', emoji: '' },
    ]),
  ]
  yield [
    'translate_history',
    some([
      {
        id: 'h1',
        sourceText: 'night train',
        targetText: 'nattåg',
        sourceLanguage: 'en-us',
        targetLanguage: 'sv-se',
        star: 1,
        createdAt: timeText(),
      },
      {
        id: 'h2',
        sourceText: 'bed',
        targetText: 'xx',
        sourceLanguage: 'klingon',
        targetLanguage: 'de-de',
        createdAt: timeText(1),
      },
      { id: 'h3' },
    ]),
  ]
  yield ['all_phrases', some([{ id: 'phrase-3', title: 'Thanks', content: 'Thank you!' }])]
  if (typeof size === 'number') yield* madeUpTables(size)
}

/** The old tables hold the blocks of messages by themselves. */
function* splitTopics(topics: { id: string; messages: OldMessage[] }[]): Generator<[string, unknown[]]> {
  const blocks: unknown[] = []
  let count = 0
  const keep = (owner: OldMessage) => (block: Record<string, unknown>) => {
    const id = `${String(owner.topicId)}-block-${(count += 1)}`
    if (block !== LOST)
      blocks.push({ id, messageId: owner.id, status: 'success', type: 'main_text', ...block })
    return id
  }
  const withIds = topics.map(({ id, messages }) => ({
    id,
    messages: messages.map((owner) => ({ ...owner, blocks: owner.blocks.map(keep(owner)) })),
  }))
  yield ['topics', withIds]
  yield ['message_blocks', blocks]
}

// ---- many ---------------------------------------------------------------------------------------------------------

const MESSAGES_A_TOPIC = 40
const PIECE = 50
const SENTENCE = 'The train leaves at eight and arrives in the morning, when the city is still asleep. '

const madeUpId = (i: number): string => `0b6f1a52-6d0e-4d0b-9c57-${i.toString(16).padStart(12, '0')}`

export const madeUpTopics = (size: OldProfileSize) =>
  Array.from({ length: typeof size === 'number' ? Math.ceil(size / MESSAGES_A_TOPIC) : 0 }, (_, i) => ({
    id: madeUpId(i),
    assistantId: OLD.assistant,
    name: `Journey ${i}`,
    createdAt: timeText(i),
    updatedAt: timeText(i),
    messages: [],
  }))

function* madeUpTables(size: number): Generator<[table: string, records: unknown[]]> {
  const topics = madeUpTopics(size)
  for (let from = 0; from < topics.length; from += PIECE) {
    const piece = topics.slice(from, from + PIECE)
    yield* splitTopics(piece.map(({ id, name }) => ({ id, messages: madeUpMessages(id, name) })))
  }
}

const madeUpMessages = (topicId: string, name: string): OldMessage[] =>
  Array.from({ length: MESSAGES_A_TOPIC }, (_, n) => {
    const isQuestion = n % 2 === 0
    const more = isQuestion ? { topicId } : { ...isAnswer, topicId, askId: `${topicId}-${n - 1}` }
    const content = `${name}, ${n}: ${SENTENCE.repeat(isQuestion ? 1 : 8)}`
    return message(`${topicId}-${n}`, isQuestion ? 'user' : 'assistant', more, { content })
  })
