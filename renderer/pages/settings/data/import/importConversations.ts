import type { Assistant } from '@shared/data/assistant'
import type { CreateMessage, MessagePart } from '@shared/data/message'
import { getI18n } from 'react-i18next'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { getRenderableText } from '@renderer/services/generate/messageText'
import { loggerService } from '@renderer/services/LoggerService'

import { chatgptImporter } from './chatgptImporter'
import { claudeImporter } from './claudeImporter'
import type { ConversationImporter, ImportedConversation, ImportedMessage } from './conversationImporter'

const logger = loggerService.withContext('ImportService')

export interface ConversationImportResult {
  success: boolean
  assistant?: Assistant
  topicsCount: number
  messagesCount: number
  /** For the user. */
  error?: string
}

type OnProgress = (percent: number) => void

const availableImporters = [chatgptImporter, claudeImporter]

/** Brings conversations of other services in: an assistant for the service, a topic for each of them. */
class ImportService {
  private readonly importers = new Map<string, ConversationImporter>()

  constructor() {
    for (const importer of availableImporters) {
      this.importers.set(importer.name.toLowerCase(), importer)
      logger.info(`Registered importer: ${importer.name}`)
    }
  }

  getImporters = (): ConversationImporter[] => [...this.importers.values()]

  getImporter = (name: string): ConversationImporter | undefined => this.importers.get(name.toLowerCase())

  detectImporter(text: string): ConversationImporter | undefined {
    const importer = this.getImporters().find((candidate) => candidate.validate(text))
    if (importer) logger.info(`Detected importer: ${importer.name}`)
    else logger.warn('No matching importer found for file content')
    return importer
  }

  importChatGPTConversations = (text: string, onProgress?: OnProgress) =>
    this.importConversations(text, 'chatgpt', onProgress)

  /** Never rejects. The steps are told in percent. */
  async importConversations(
    text: string,
    importerName?: string,
    onProgress: OnProgress = () => {},
  ): Promise<ConversationImportResult> {
    const { t } = getI18n()
    try {
      logger.info('Starting import...')
      onProgress(0)
      const importer = importerName ? this.getImporter(importerName) : this.detectImporter(text)
      if (!importer) {
        throw new Error(
          importerName ? `Importer "${importerName}" not found` : t('import.error.unsupported_format'),
        )
      }
      if (!importer.validate(text)) throw new Error(t('import.error.invalid_format'))

      onProgress(5)
      const name = t(`import.${importer.name.toLowerCase()}.assistant_name`)
      // After a crash nothing else would say that a part is missing, nor where another import goes on.
      const incomplete = t('import.incomplete', { name })
      const earlier = await findAssistant(incomplete)
      const body = { name: incomplete, emoji: importer.emoji }
      const unfinished = earlier ?? (await dataApiService.post('/assistants', { body }))
      onProgress(10)
      const record = await importer.parse(text)
      onProgress(20)
      const missing = earlier ? await leaveOutKnown(record.conversations, earlier.id) : record.conversations
      await this.persistImport(missing, { ...unfinished, name }, onProgress)
      const params = { id: unfinished.id }
      const assistant = await dataApiService.patch('/assistants/:id', { params, body: { name } })
      onProgress(100)
      const topicsCount = record.conversations.length
      const messagesCount = record.conversations.reduce((sum, { messages }) => sum + messages.length, 0)
      logger.info(`Imported ${topicsCount} topics with ${messagesCount} messages`)
      return { success: true, assistant, topicsCount, messagesCount }
    } catch (error) {
      logger.error('Import failed:', error)
      const message = error instanceof Error ? error.message : t('import.error.unknown')
      return { success: false, topicsCount: 0, messagesCount: 0, error: message }
    }
  }

  private async persistImport(
    conversations: readonly ImportedConversation[],
    assistant: Assistant,
    onProgress: OnProgress,
  ): Promise<void> {
    const steps = conversations.reduce((sum, it) => sum + 1 + it.messages.length + (activeOf(it) ? 1 : 0), 0)
    let finished = 0
    const finishStep = () => onProgress(20 + Math.floor((++finished / steps) * 79))

    // Each new topic stands above those before it.
    for (const conversation of conversations.toSorted((a, b) => a.time - b.time)) {
      const topic = await dataApiService.post('/topics', {
        body: { name: conversation.name, assistantId: assistant.id },
      })
      finishStep()
      const params = { topicId: topic.id }
      const createdIds = await createInOrder(conversation, async (message, parentId, siblingsGroupId) => {
        const body = this.toMessageDto(message, parentId, siblingsGroupId, assistant)
        const { id } = await dataApiService.post('/topics/:topicId/messages', { params, body })
        finishStep()
        return id
      })
      const active = activeOf(conversation)
      if (!active) continue
      const nodeId = createdIds.get(active)
      if (nodeId) await dataApiService.put('/topics/:topicId/active-node', { params, body: { nodeId } })
      finishStep()
    }
  }

  private toMessageDto(
    { role, parts, model }: ImportedMessage,
    parentId: string | null,
    siblingsGroupId: number | undefined,
    { id, name, emoji }: Assistant,
  ): CreateMessage {
    return {
      parentId,
      role,
      data: { parts },
      status: 'success',
      // A chat whose import is cut short would else look empty.
      setAsActive: true,
      ...(siblingsGroupId !== undefined && { siblingsGroupId }),
      ...(role === 'assistant' && model && { messageSnapshot: { id, name, emoji, model } }),
    }
  }
}

export const importService = new ImportService()

const activeOf = ({ activeSourceId, messages }: ImportedConversation): string | undefined =>
  activeSourceId ?? messages.at(-1)?.sourceId

async function findAssistant(name: string): Promise<Assistant | undefined> {
  const { items } = await dataApiService.get('/assistants', { query: { search: name } })
  return items.find((assistant) => assistant.name === name)
}

const inAnyOrder = (one: string, other: string): number => (one < other ? -1 : 1)

/** Without those that an import has brought which was cut short, unless somebody has gone on with them since. */
async function leaveOutKnown(
  conversations: readonly ImportedConversation[],
  assistantId: string,
): Promise<ImportedConversation[]> {
  const keyOf = (name: string, messages: readonly { parts: MessagePart[] }[]) =>
    JSON.stringify([name, ...messages.map(({ parts }) => getRenderableText(parts)).toSorted(inAnyOrder)])
  const known = new Set<string>()
  const topics = await readPages((cursor) => dataApiService.get('/topics', { query: { cursor } }))
  for (const { id: topicId, name } of topics.filter((topic) => topic.assistantId === assistantId)) {
    const messages = await readPages((cursor) =>
      dataApiService.get('/topics/:topicId/messages', { params: { topicId }, query: { cursor } }),
    )
    known.add(
      keyOf(
        name,
        messages.map(({ message }) => message.data),
      ),
    )
  }
  return conversations.filter((conversation) => {
    const byId = new Map(conversation.messages.map((message) => [message.sourceId, message]))
    const branch: ImportedMessage[] = []
    for (let at = byId.get(activeOf(conversation) ?? ''); at; at = byId.get(at.parentSourceId ?? ''))
      branch.push(at)
    return !known.has(keyOf(conversation.name, branch))
  })
}

async function readPages<Item>(
  read: (cursor?: string) => Promise<{ items: Item[]; nextCursor?: string }>,
): Promise<Item[]> {
  const all: Item[] = []
  let cursor: string | undefined
  do {
    const { items, nextCursor } = await read(cursor)
    all.push(...items)
    cursor = nextCursor
  } while (cursor)
  return all
}

/** Parents before their children, whatever the order of the list. Answers with the new ids by the old ones. */
async function createInOrder(
  { name, messages }: ImportedConversation,
  create: (message: ImportedMessage, parentId: string | null, siblingsGroupId?: number) => Promise<string>,
): Promise<Map<string, string>> {
  const groups = numberSiblings(messages)
  const created = new Map<string, string>()
  let waiting = messages
  while (waiting.length > 0) {
    const left: ImportedMessage[] = []
    for (const message of waiting) {
      const { parentSourceId } = message
      const parentId = parentSourceId === undefined ? null : created.get(parentSourceId)
      if (parentId === undefined) left.push(message)
      else created.set(message.sourceId, await create(message, parentId, groups.get(message)))
    }
    if (left.length === waiting.length) {
      throw new Error(`Unable to resolve imported message parents for topic "${name}"`)
    }
    waiting = left
  }
  return created
}

/** Two answers to one question, or two forms of it, belong together; a message by itself has no number. */
function numberSiblings(messages: ImportedMessage[]): Map<ImportedMessage, number> {
  const groups = Map.groupBy(messages, ({ parentSourceId, role }) => `${role} ${parentSourceId ?? ''}`)
  const several = [...groups.values()].filter((group) => group.length > 1)
  return new Map(several.flatMap((group, index) => group.map((message) => [message, index + 1] as const)))
}
