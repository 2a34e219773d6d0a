import { type SerializedError, serializeError } from '@shared/ai/serializedError'
import { IpcError } from '@shared/ipc/IpcError'

import { REQUEST_FAILED } from './failureFacts'
import { getKnownMessage } from './formatError'
import { safeToString } from './safeToString'

/** What the provider settings keep of a check that failed. */
export type HealthCheckError = Pick<SerializedError, 'name' | 'message' | 'stack'> & Partial<SerializedError>

/** What the main process knows of a failed request to a model. */
export function aiErrorDetail(failure: unknown): SerializedError | undefined {
  return failure instanceof IpcError && failure.code === REQUEST_FAILED
    ? (failure.data as SerializedError)
    : undefined
}

export const aiDetailMessage = (detail: SerializedError): string => detail.message ?? ''

export function serializeHealthCheckError(failure: unknown): HealthCheckError {
  const detail = aiErrorDetail(failure)
  if (detail) return detail
  if (!(failure instanceof Error)) return { name: null, message: safeToString(failure), stack: null }
  if (failure.name.startsWith('AI_')) return serializeError(failure)
  const { name, message, stack } = failure
  return { name: name || null, message: message || null, stack: stack || null }
}

/** "" when there is nothing to show. */
export const healthCheckErrorToDisplayString = (error: HealthCheckError): string =>
  getKnownMessage(error) || error.message || error.name || ''
