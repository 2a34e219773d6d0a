import { cleanMarkdownImages, sanitizeConversationTitle, TITLE_PROMPT } from '@shared/ai/conversationTitle'
import { containsSupportedVariables } from '@shared/ai/promptVariables'
import type { Model } from '@shared/data/model'

import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'
import { preferenceService } from '@renderer/services/PreferenceService'

import { getRenderableText } from './messageText'
import { replacePromptVariables } from './promptVariables'

/** Answers of a model that belong to no conversation. */

const logger = loggerService.withContext('generate')

const MESSAGES_FOR_TITLE = 5
const NOTE_LENGTH_FOR_TITLE = 2000

type NamedModel = Pick<Model, 'id' | 'name'>

/** A title for a conversation, by its last messages. */
export async function fetchMessagesSummary({
  messages,
}: {
  messages: readonly { role: string; parts: UiMessage['parts'] }[]
}): Promise<{ text: string } | { text: null; error: string }> {
  const said = messages.slice(-MESSAGES_FOR_TITLE).map(({ role, parts }) => {
    const files = parts.flatMap((part) =>
      part.type === 'file' && !part.mediaType.startsWith('image/') ? (part.filename ?? []) : [],
    )
    const mainText = cleanMarkdownImages(getRenderableText(parts))
    return { role, mainText, ...(files.length > 0 && { files }) }
  })
  try {
    const model = await readQuickModel()
    if (!model) return { text: null, error: i18n.t('error.model.not_exists') }
    const text = await fetchTitle(model, JSON.stringify(said))
    return text ? { text } : { text: null, error: i18n.t('error.no_response') }
  } catch (error) {
    return { text: null, error: formatErrorMessage(error) }
  }
}

/** A title for a note; null when there is none to be had. */
export async function fetchNoteSummary({ content }: { content: string }): Promise<string | null> {
  try {
    const model = await readQuickModel()
    const text = cleanMarkdownImages(content.slice(0, NOTE_LENGTH_FOR_TITLE))
    return (model && (await fetchTitle(model, text))) || null
  } catch (error) {
    logger.warn('Failed to name a note', error)
    return null
  }
}

interface GenerateInput {
  /** What the model is told to do with the content. */
  prompt: string
  content: string
  model?: NamedModel
  /** Otherwise a failure is an empty answer. */
  throwOnError?: boolean
}

export async function fetchGenerate({
  prompt,
  content,
  model: given,
  throwOnError = false,
}: GenerateInput): Promise<string> {
  try {
    const model = given ?? (await readModel(await preferenceService.get('chat.default_model_id')))
    if (model) return await ask(model, prompt, content)
    logger.error('fetchGenerate: no model available')
  } catch (error) {
    logger.error('fetchGenerate failed', error)
    if (throwOnError) throw error
    return ''
  }
  if (throwOnError) throw new Error(i18n.t('error.model.not_exists'))
  return ''
}

async function fetchTitle(model: NamedModel, content: string): Promise<string> {
  const prompt = (await preferenceService.get('topic.naming_prompt')) || TITLE_PROMPT
  const system = containsSupportedVariables(prompt)
    ? await replacePromptVariables(prompt, model.name)
    : prompt
  return sanitizeConversationTitle(await ask(model, system, content, 'none'))
}

async function ask(
  { id: uniqueModelId }: NamedModel,
  system: string,
  prompt: string,
  reasoningEffort?: 'none',
): Promise<string> {
  const { text } = await ipcApi.request('ai.text.generate', {
    uniqueModelId,
    system,
    prompt,
    reasoningEffort,
  })
  return text
}

/** Small tasks go to the quick assistant's model, where there is one. */
async function readQuickModel(): Promise<Model | undefined> {
  const own = await preferenceService.get('feature.quick_assistant.model_id')
  return readModel(own ?? (await preferenceService.get('chat.default_model_id')))
}

async function readModel(uniqueModelId: string | null): Promise<Model | undefined> {
  if (!uniqueModelId) return undefined
  return dataApiService.get('/models/:uniqueModelId*', { params: { uniqueModelId } })
}
