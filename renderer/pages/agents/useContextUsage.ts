import { formatGatewayModelId } from '@shared/ai/gatewayModelId'
import { type Model, parseUniqueModelId } from '@shared/data/model'

import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ContextUsage')

/**
 * How full the memory of a session is, in whole percent; nothing while that is unknown. With a model only what was
 * measured for it counts.
 */
export function useContextUsage(sessionId: string, model?: Model): number | undefined {
  const usage = useSharedCacheValue(`agent.session.context_usage.${sessionId}`)
  if (usage?.percentage === undefined) return undefined
  if (model && !namesOf(model).includes(usage.model)) return undefined
  return Math.round(Math.min(Math.max(usage.percentage, 0), 100))
}

/** Under which names the agent's program may know a model. */
function namesOf({ id, apiModelId }: Model): string[] {
  const { providerId, modelId } = parseUniqueModelId(id)
  const names = [apiModelId ?? modelId, modelId]
  try {
    return [...names, formatGatewayModelId(providerId, names[0]!)]
  } catch {
    // The gateway doesn't serve this one.
    return names
  }
}

export function refreshContextUsage(sessionId: string): void {
  ipcApi
    .request('ai.agent.session.refresh_context_usage', { sessionId })
    .catch((error: unknown) => logger.warn('Failed to ask for the context usage', error))
}

/** From green by way of yellow to red. */
export function getContextUsageColor(percentage: number): string {
  const [from, to, share] =
    percentage <= 50
      ? ['--success', '--warning', percentage * 2]
      : ['--warning', '--destructive', (percentage - 50) * 2]
  return `color-mix(in oklch, var(${from}) ${100 - share}%, var(${to}) ${share}%)`
}
