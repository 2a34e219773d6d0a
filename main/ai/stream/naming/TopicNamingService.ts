import type { ChatMessage } from '@shared/ai/chat'
import {
  buildFirstUserMessageTitle,
  cleanMarkdownImages,
  sanitizeConversationTitle,
  TITLE_PROMPT,
} from '@shared/ai/conversationTitle'
import { serializeError } from '@shared/ai/serializedError'
import { getShownText, type MessageData, type MessagePart } from '@shared/data/message'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import { isExternalCliProvider } from '@shared/data/provider'
import { sourceSnapshotForAssistant } from '@shared/data/usage'

import { application } from '../../../core/application'
import { getAppLanguage } from '../../../core/i18n'
import { loggerService } from '../../../core/logger'
import { messageService } from '../../../data/message/MessageService'
import { modelService } from '../../../data/model/ModelService'
import { providerService } from '../../../data/provider/ProviderService'
import { WindowType } from '../../../services/windows/windowTypes'
import type { TextRequest } from '../../requests/AiRequest'
import { findAssistant } from '../../requests/records'
import {
  findAutomaticName,
  type NamedConversation,
  renameIfStillAutomatic,
  sessionOf,
  topicOf,
} from './namedConversations'

const logger = loggerService.withContext('TopicNamingService')

/** Enough of each side to see what it is about. */
const MAX_QUOTE = 2_000

/**
 * Names topics and agents' sessions that nobody has named: at once after the first words of the user, then as a model sums
 * the exchange up. A name that a person chose is never touched. Nothing here fails: a conversation without a name is no
 * harm.
 */
class TopicNamingService {
  private readonly summaries = new Map<string, Promise<void>>()

  /** Titles that are still being made and written, by "topic:7" or "agent-session:7". */
  inFlightWrites(): ReadonlyMap<string, Promise<void>> {
    return this.summaries
  }

  maybeRenameFromFirstUserMessage(topicId: string, userMessageId: string): void {
    renameFromFirstWords(topicOf(topicId), () => readText(messageService.getById(userMessageId).data.parts))
  }

  maybeRenameAgentSessionFromFirstUserMessage(sessionId: string, userMessage: MessageData): void {
    renameFromFirstWords(sessionOf(sessionId), () => readText(userMessage.parts))
  }

  maybeRenameFromConversationSummary({ topicId, userMessageId, ...turn }: TopicTurn): Promise<void> {
    return this.renameFromSummary(topicOf(topicId), () => ({
      ...turn,
      ...readQuestion(messageService.getById(userMessageId).data),
      otherWordings: readOtherWordings(topicId, userMessageId),
    }))
  }

  maybeRenameAgentSession({ sessionId, userMessage, ...turn }: AgentTurn): Promise<void> {
    return this.renameFromSummary(sessionOf(sessionId), () => ({ ...turn, ...readQuestion(userMessage) }))
  }

  /** One at a time for a conversation; the next answer may try again. */
  private async renameFromSummary(conversation: NamedConversation, readTurn: () => Exchange): Promise<void> {
    const { kind, key, address } = conversation
    if (!isNamingEnabled() || this.summaries.has(key)) return
    const summary = summarize(conversation, readTurn)
      .catch((error: unknown) => {
        const details = { ...address, error: serializeError(error) }
        logger.warn(`Failed to auto-rename ${kind} from conversation summary`, details)
      })
      .finally(() => this.summaries.delete(key))
    this.summaries.set(key, summary)
    return summary
  }
}

export const topicNamingService = new TopicNamingService()

interface Exchange {
  userText: string
  /** What the user wrote there before: the name may come from that, where no answer to it was stored. */
  otherWordings?: string[]
  files?: string[]
  finalMessage: ChatMessage
  assistantId?: string
  /** The model that answered: it works, whatever else is configured. */
  modelId?: string
}

type TopicTurn = Omit<Exchange, 'userText' | 'otherWordings' | 'files'> & {
  topicId: string
  userMessageId: string
}
type AgentTurn = Pick<Exchange, 'finalMessage'> & { sessionId: string; userMessage: MessageData }

function renameFromFirstWords(conversation: NamedConversation, readUserText: () => string): void {
  if (!isNamingEnabled()) return
  try {
    if (findAutomaticName(conversation) === undefined) return
    const userText = readUserText()
    renameIfStillAutomatic(conversation, buildFirstUserMessageTitle(userText), [userText])
  } catch (error) {
    const { kind, address } = conversation
    const details = { ...address, error: serializeError(error) }
    logger.warn(`Failed to auto-rename ${kind} from first user message`, details)
  }
}

async function summarize(conversation: NamedConversation, readTurn: () => Exchange): Promise<void> {
  const { userText, otherWordings = [], files = [], finalMessage, assistantId, modelId } = readTurn()
  const userTexts = [userText, ...otherWordings]
  if (findAutomaticName(conversation, userTexts) === undefined) return
  const prompt = JSON.stringify([
    { role: 'user', mainText: quote(userText), ...(files.length > 0 && { files }) },
    { role: 'assistant', mainText: quote(readText(finalMessage.parts)) },
  ])
  const uniqueModelId = resolveNamingModelId() ?? modelId
  if (!uniqueModelId) return
  // Only the costs are the assistant's: with its tools, a model that is asked for a title could send the mail once more.
  const usageSource = sourceSnapshotForAssistant(findAssistant(assistantId)) ?? undefined
  const title = await generateSummaryTitle({ uniqueModelId, prompt, usageSource })
  if (title) renameIfStillAutomatic(conversation, title, userTexts)
}

async function generateSummaryTitle(
  request: Pick<TextRequest, 'uniqueModelId' | 'prompt' | 'usageSource'>,
): Promise<string | undefined> {
  try {
    const system = resolveNamingPrompt()
    const { text } = await application
      .get('AiService')
      .generateText({ ...request, system, reasoningEffort: 'none' })
    return sanitizeConversationTitle(text) || undefined
  } catch (error) {
    const { message, kind, ...details } = serializeError(error)
    logger.warn('Failed to generate topic title', { message, kind, ...details })
    application
      .getReady('IpcApiService')
      ?.broadcastToType(WindowType.Main, 'ai.topic.naming_failed', { message: message ?? '', kind })
    return undefined
  }
}

const readText = (parts: readonly MessagePart[]): string =>
  parts.flatMap((part) => (part.type === 'text' ? getShownText(part) : [])).join('\n')

const readQuestion = ({ parts }: MessageData): Pick<Exchange, 'userText' | 'files'> => ({
  userText: readText(parts),
  files: parts.flatMap((part) => (part.type === 'file' ? (part.filename ?? []) : [])),
})

function readOtherWordings(topicId: string, nodeId: string): string[] {
  const { items } = messageService.getBranchMessages(topicId, { nodeId, limit: 1, includeSiblings: true })
  return items.flatMap(({ siblingsGroup = [] }) => siblingsGroup.map(({ data }) => readText(data.parts)))
}

const quote = (text: string): string => cleanMarkdownImages(text).slice(0, MAX_QUOTE)

// ---- settings -----------------------------------------------------------------------------------------

const isNamingEnabled = (): boolean => application.get('PreferenceService').get('topic.naming.enabled')

const resolveNamingPrompt = (): string =>
  (application.get('PreferenceService').get('topic.naming_prompt') || TITLE_PROMPT).replaceAll(
    '{{language}}',
    getAppLanguage(),
  )

/** The model that the user chose for titles, else the one of the quick assistant. */
function resolveNamingModelId(): string | undefined {
  const preferences = application.get('PreferenceService')
  const configured = preferences.get('topic.naming.model_id')
  if (isUsableNamingModelId(configured)) return configured
  if (configured) {
    logger.warn(
      'topic.naming.model_id is not usable (invalid, missing, turned off, or agent-only provider); falling back to quick assistant model',
      { configured },
    )
  }
  const quick =
    preferences.get('feature.quick_assistant.model_id') ?? preferences.get('chat.default_model_id')
  return isUsableNamingModelId(quick) ? quick : undefined
}

function isUsableNamingModelId(candidate: string | null): candidate is string {
  if (!isUniqueModelId(candidate)) return false
  const { providerId, modelId } = parseUniqueModelId(candidate)
  try {
    modelService.getByKey(providerId, modelId)
    const provider = providerService.getByProviderId(providerId)
    return provider.isEnabled && !isExternalCliProvider(provider)
  } catch {
    // It is gone.
    return false
  }
}
