import { isTranslateLangCode, type LangCode } from '@shared/data/preference'
import {
  type Model,
  isQwenMTModel,
  isUniqueModelId,
  parseUniqueModelId,
  type UniqueModelId,
} from '@shared/data/model'
import type { TranslateLanguage } from '@shared/data/translate'
import type { HandlersOf } from '@shared/ipc/define'
import { TRANSLATE_STREAM_PREFIX, type TranslateRequest, type translateRoutes } from '@shared/ipc/translate'
import { TRANSLATE_PROMPT } from '@shared/ai/prompts'

import { PersistenceListener } from '../ai/stream/PersistenceListener'
import type { StreamListener } from '../ai/stream/StreamListener'
import { WebContentsListener } from '../ai/stream/WebContentsListener'
import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { modelService } from '../data/model/ModelService'
import { translateLanguageService } from '../data/translate/TranslateLanguageService'
import { TranslationBackend } from './TranslationBackend'

const logger = loggerService.withContext('TranslateService')

/** The key of a text: windows show what it stands for. */
const NOT_CONFIGURED_ERROR = 'translate.error.not_configured'

/** Has the translation model translate a text, as a stream for one window. */
function openTranslation(windowId: string | null, request: TranslateRequest): { streamId: string } {
  const { streamId, text, targetLangCode, messageId, sourceLangCode } = request
  if (!streamId.startsWith(TRANSLATE_STREAM_PREFIX)) {
    throw new Error(`streamId must be prefixed '${TRANSLATE_STREAM_PREFIX}' (got '${streamId}')`)
  }
  if (!isTranslateLangCode(targetLangCode) || targetLangCode === 'unknown') {
    throw new Error(`Invalid target language: ${targetLangCode}`)
  }
  const language = translateLanguageService.getByLangCode(targetLangCode)
  const { uniqueModelId, content } = resolveTranslatePayload(text, language)

  const window = windowId === null ? undefined : new WebContentsListener(windowId, streamId)
  const listener: StreamListener[] = []
  if (messageId) {
    const backend = new TranslationBackend(messageId, targetLangCode, sourceLangCode as LangCode | undefined)
    listener.push(
      new PersistenceListener({
        topicId: streamId,
        backend,
        onPersistFailed: (error) =>
          window?.onError({ turnId: streamId, status: 'error', isTopicDone: true, error }),
      }),
    )
  }
  if (window) listener.push(window)
  application
    .get('AiStreamManager')
    .streamPrompt({ streamId, uniqueModelId, prompt: content, listener, reasoningEffort: 'none' })
  logger.debug('translate stream opened', { streamId, uniqueModelId, messageId: messageId ?? null })
  return { streamId }
}

/** Who translates, and what is asked. */
function resolveTranslatePayload(
  text: string,
  { value }: Pick<TranslateLanguage, 'value'>,
): { uniqueModelId: UniqueModelId; content: string } {
  const preferences = application.get('PreferenceService')
  const uniqueModelId =
    preferences.get('feature.translate.model_id') || preferences.get('chat.default_model_id')
  const model = isUniqueModelId(uniqueModelId) && findModel(uniqueModelId)
  if (!model) throw new Error(NOT_CONFIGURED_ERROR)
  const prompt = preferences.get('feature.translate.model_prompt')
  return { uniqueModelId: model.id, content: isQwenMTModel(model) ? text : fillPrompt(prompt, value, text) }
}

function findModel(id: UniqueModelId): Model | undefined {
  const { providerId, modelId } = parseUniqueModelId(id)
  try {
    return modelService.getByKey(providerId, modelId)
  } catch {
    return undefined // It was deleted, or its provider was.
  }
}

/** A blank prompt would ask for nothing, and one without a place for the text would leave it out. */
export function fillPrompt(template: string, language: string, text: string): string {
  const prompt = template.trim() ? template : TRANSLATE_PROMPT
  const whole = prompt.includes('{{text}}') ? prompt : `${prompt}\n\n{{text}}`
  // By functions: a "$&" in the text stands for itself.
  return whole.replaceAll('{{target_language}}', () => language).replaceAll('{{text}}', () => text)
}

export const translateHandlers: HandlersOf<typeof translateRoutes> = {
  'translate.open': (request, { senderId }) => openTranslation(senderId, request),
}
