import type { ChatMessage } from '@shared/ai/chat'
import {
  buildFirstUserMessageTitle,
  cleanMarkdownImages,
  isAutomaticName,
  sanitizeConversationTitle,
  TITLE_PROMPT,
} from '@shared/ai/conversationTitle'
import { serializeError } from '@shared/ai/serializedError'
import type { MessagePart } from '@shared/data/message'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import { isExternalCliProvider } from '@shared/data/provider'
import type { Topic } from '@shared/data/topic'

import { messageService } from '../../../data/services/MessageService'
import { modelService } from '../../../data/services/ModelService'
import { providerService } from '../../../data/services/ProviderService'
import { topicService } from '../../../data/services/TopicService'
import { application } from '../../../services/core/application'
import { getAppLanguage } from '../../../services/core/i18n'
import { loggerService } from '../../../services/core/logger'
import { WindowType } from '../../../services/windows/windowTypes'

const logger = loggerService.withContext('TopicNamingService')

/** Enough of each side to see what it is about. */
const MAX_QUOTE = 2_000

/**
 * Names topics that nobody has named: at once after the first words of the user, then as a model sums the exchange up. A
 * name that a person chose is never touched. Nothing here fails: a topic without a name is no harm.
 */
export class TopicNamingService {
  private readonly summaries = new Map<string, Promise<void>>()

  /** Titles that are still being made and written, by topic. */
  inFlightWrites(): ReadonlyMap<string, Promise<void>> {
    return this.summaries
  }

  maybeRenameFromFirstUserMessage(topicId: string, userMessageId: string): void {
    if (!isNamingEnabled()) return
    try {
      if (!findAutomaticTopic(topicId)) return
      const userText = readText(messageService.getById(userMessageId).data.parts)
      renameTopicIfStillAuto(topicId, buildFirstUserMessageTitle(userText), userText)
    } catch (error) {
      const details = { topicId, userMessageId, error: serializeError(error) }
      logger.warn('Failed to auto-rename topic from first user message', details)
    }
  }

  /** One at a time for a topic; the next answer may try again. */
  async maybeRenameFromConversationSummary(turn: NamedTurn): Promise<void> {
    const { topicId } = turn
    if (!isNamingEnabled() || this.summaries.has(topicId)) return
    const summary = summarize(turn)
      .catch((error: unknown) => {
        const { assistantId, userMessageId } = turn
        const details = { topicId, assistantId, userMessageId, error: serializeError(error) }
        logger.warn('Failed to auto-rename topic from conversation summary', details)
      })
      .finally(() => this.summaries.delete(topicId))
    this.summaries.set(topicId, summary)
    return summary
  }
}

export const topicNamingService = new TopicNamingService()

interface NamedTurn {
  topicId: string
  assistantId?: string
  userMessageId: string
  finalMessage: ChatMessage
  /** The model that answered: it works, whatever else is configured. */
  modelId?: string
}

async function summarize({ topicId, assistantId, userMessageId, finalMessage, modelId }: NamedTurn) {
  const { parts } = messageService.getById(userMessageId).data
  const userText = readText(parts)
  if (!findAutomaticTopic(topicId, userText)) return
  const files = parts.flatMap((part) => (part.type === 'file' ? (part.filename ?? []) : []))
  const prompt = JSON.stringify([
    { role: 'user', mainText: quote(userText), ...(files.length > 0 && { files }) },
    { role: 'assistant', mainText: quote(readText(finalMessage.parts)) },
  ])
  const uniqueModelId = resolveNamingModelId() ?? modelId
  if (!uniqueModelId) return
  const title = await generateSummaryTitle({ assistantId, uniqueModelId, prompt })
  if (title) renameTopicIfStillAuto(topicId, title, userText)
}

async function generateSummaryTitle(request: {
  assistantId?: string
  uniqueModelId: string
  prompt: string
}): Promise<string | undefined> {
  try {
    const system = resolveNamingPrompt()
    const { text } = await application
      .get('AiService')
      .generateText({ ...request, system, reasoningEffort: 'none' })
    return sanitizeConversationTitle(text) || undefined
  } catch (error) {
    const { message, ...details } = serializeError(error)
    logger.warn('Failed to generate topic title', { message, ...details })
    application
      .getReady('IpcApiService')
      ?.broadcastToType(WindowType.Main, 'ai.topic.naming_failed', { message: message ?? '' })
    return undefined
  }
}

// ---- the name -----------------------------------------------------------------------------------------

/** The topic as long as nobody has named it; `userText` is what its provisional name was cut from. */
function findAutomaticTopic(topicId: string, userText?: string): Topic | undefined {
  try {
    const topic = topicService.getById(topicId)
    return !topic.isNameManuallyEdited && isAutomaticName(topic.name, userText) ? topic : undefined
  } catch (error) {
    logger.debug('Failed to read topic for auto-rename', { topicId, error: serializeError(error) })
    return undefined
  }
}

function renameTopicIfStillAuto(topicId: string, name: string, userText: string): void {
  const topic = findAutomaticTopic(topicId, userText)
  if (!topic || !name || name === topic.name) return
  topicService.update(topicId, { name, isNameManuallyEdited: false })
  application.getReady('IpcApiService')?.broadcast('ai.topic.auto_renamed', { topicId })
}

const readText = (parts: readonly MessagePart[]): string =>
  parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')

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
      'topic.naming.model_id is not usable (invalid, missing, or agent-only provider); falling back to quick assistant model',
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
    return !isExternalCliProvider(providerService.getByProviderId(providerId))
  } catch {
    // It is gone.
    return false
  }
}
