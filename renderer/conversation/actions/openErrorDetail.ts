import type { SerializedError } from '@shared/ai/serializedError'
import { type DiagnosisResult, type MessagePart, withZentriMeta } from '@shared/data/message'

import { showErrorDetailPopup } from '@renderer/components/error'
import type { MessageListActions } from '@renderer/components/message-list'
import { loggerService } from '@renderer/services/LoggerService'

import { editMessage, type MessageStore } from './editMessage'

const logger = loggerService.withContext('openErrorDetail')

/** Shows a failure in full. What a model has advised is kept with it, so that it is asked once. */
export const createOpenErrorDetail =
  (messages: MessageStore): NonNullable<MessageListActions['openErrorDetail']> =>
  ({ error, partId, cachedDiagnosis, diagnosisContext }) =>
    void showErrorDetailPopup({
      error: error as SerializedError,
      blockId: partId,
      cachedDiagnosis: cachedDiagnosis as DiagnosisResult | undefined,
      diagnosisContext: diagnosisContext as Record<string, unknown> | undefined,
      onDiagnosisComplete: (diagnosis) => {
        persistDiagnosis(partId, diagnosis, messages).catch((failure: unknown) =>
          logger.warn('The advice on an error could not be kept', failure),
        )
      },
    })

async function persistDiagnosis(
  partId: string | undefined,
  diagnosis: DiagnosisResult,
  messages: MessageStore,
): Promise<void> {
  const [, messageId, index] = /^(.*)-part-(\d+)$/.exec(partId ?? '') ?? []
  if (!messageId) return
  const keep = (parts: MessagePart[]) => {
    const part = parts[Number(index)]
    return part?.type === 'data-error'
      ? parts.with(Number(index), withZentriMeta(part, { diagnosis }))
      : parts
  }
  await editMessage(messageId, keep, messages)
}
