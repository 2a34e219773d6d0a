import { type LangCode, PersistedLangCodeSchema, type TranslateLangCode } from '@shared/data/preference'
import type { UpdateTranslateHistory } from '@shared/data/translate'

import { useMutation } from '@renderer/hooks/dataApi'
import { loggerService } from '@renderer/services/LoggerService'

import { type FeedbackOptions, useMutationFeedback } from './useMutationFeedback'

const logger = loggerService.withContext('useTranslateHistory')
const options = { refresh: ['/translate/histories'] }

type Language = TranslateLangCode | null | undefined

interface NewHistory {
  sourceText: string
  targetText: string
  sourceLanguage?: Language
  targetLanguage?: Language
}

/** Nobody knows the language "unknown" by its code later, so it isn't stored. */
const toPersistedLangCodeOrNull = (code: Language): LangCode | null => {
  const { data } = PersistedLangCodeSchema.safeParse(code)
  return data ?? null
}

type Operation = 'add' | 'update' | 'remove' | 'clear'

/** Changes the list of earlier translations. */
export function useTranslateHistory(feedback: Partial<Record<Operation, FeedbackOptions>> = {}) {
  const { trigger: post } = useMutation('POST', '/translate/histories', options)
  const { trigger: patch } = useMutation('PATCH', '/translate/histories/:id', options)
  const { trigger: deleteOne } = useMutation('DELETE', '/translate/histories/:id', options)
  const { trigger: deleteAll } = useMutation('DELETE', '/translate/histories', options)
  const context = (failureMessage: string, success: string, failure: string) => ({
    logger,
    failureMessage,
    successKey: `translate.history.success.${success}`,
    failureKey: `translate.history.error.${failure}`,
  })
  return {
    add: useMutationFeedback(
      ({ sourceText, targetText, sourceLanguage, targetLanguage }: NewHistory) =>
        post({
          body: {
            sourceText,
            targetText,
            sourceLanguage: toPersistedLangCodeOrNull(sourceLanguage),
            targetLanguage: toPersistedLangCodeOrNull(targetLanguage),
          },
        }),
      feedback.add,
      context('Failed to add translate history', 'add', 'add'),
    ),
    update: useMutationFeedback(
      (id: string, changes: UpdateTranslateHistory) => patch({ params: { id }, body: toBody(changes) }),
      feedback.update,
      context('Failed to update translate history', 'update', 'save'),
    ),
    remove: useMutationFeedback(
      (id: string) => deleteOne({ params: { id } }),
      feedback.remove,
      context('Failed to delete translate history', 'delete', 'delete'),
    ),
    clear: useMutationFeedback(
      () => deleteAll(),
      feedback.clear,
      context('Failed to clear translate history', 'clear', 'clear'),
    ),
  }
}

/** Only what changes; a language that is named without a value is taken away. */
function toBody(changes: UpdateTranslateHistory): UpdateTranslateHistory {
  const { sourceText, targetText, star, sourceLanguage, targetLanguage } = changes
  return {
    ...(sourceText !== undefined && { sourceText }),
    ...(targetText !== undefined && { targetText }),
    ...('sourceLanguage' in changes && { sourceLanguage: toPersistedLangCodeOrNull(sourceLanguage) }),
    ...('targetLanguage' in changes && { targetLanguage: toPersistedLangCodeOrNull(targetLanguage) }),
    ...(star !== undefined && { star }),
  }
}
