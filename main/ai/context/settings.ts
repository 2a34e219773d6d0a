import type { ContextSettingsOverride } from '@shared/data/assistant'
import {
  isUniqueModelId,
  type Model,
  parseUniqueModelId,
  resolveInputWindow,
  type TokenLimits,
} from '@shared/data/model'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { modelService } from '../../data/model/ModelService'

const logger = loggerService.withContext('ContextSettings')

/** How a conversation is kept within the window of its model. */
export interface ContextSettings {
  enabled: boolean
  /** Characters above which the output of a tool is put aside. */
  truncateThreshold: number
  compress: { enabled: boolean; modelId: string | null }
}

/** The model that writes summaries. */
export interface CompressionModel {
  uniqueModelId: string
  contextWindow: number | null
}

export function resolveGlobalContextSettings(): ContextSettings {
  const preferences = application.get('PreferenceService')
  return {
    enabled: preferences.get('chat.context_settings.enabled'),
    truncateThreshold: preferences.get('chat.context_settings.truncate_threshold'),
    compress: {
      enabled: preferences.get('chat.context_settings.compress.enabled'),
      modelId: preferences.get('chat.context_settings.compress.model_id'),
    },
  }
}

/** Each setting by itself: the assistant's own where it has one. */
export function resolveContextSettings(
  globals: ContextSettings,
  override?: ContextSettingsOverride | null,
): ContextSettings {
  return {
    enabled: override?.enabled ?? globals.enabled,
    truncateThreshold: override?.truncateThreshold ?? globals.truncateThreshold,
    compress: {
      enabled: override?.compress?.enabled ?? globals.compress.enabled,
      modelId: override?.compress?.modelId ?? globals.compress.modelId,
    },
  }
}

export function resolveRequestContextSettings(
  model: Pick<Model, 'id'> & TokenLimits,
  override?: ContextSettingsOverride | null,
): { contextSettings: ContextSettings; compressionModel: CompressionModel | null } {
  const contextSettings = resolveContextSettings(resolveGlobalContextSettings(), override)
  const { enabled, compress } = contextSettings
  const compressionModel =
    enabled && compress.enabled ? resolveCompressionModel(compress.modelId?.trim(), model) : null
  return { contextSettings, compressionModel }
}

/** The model itself unless another is chosen. Null, with a word in the log, when that isn't there any more. */
function resolveCompressionModel(
  uniqueModelId: string | undefined,
  model: Pick<Model, 'id'> & TokenLimits,
): CompressionModel | null {
  if (!uniqueModelId || uniqueModelId === model.id)
    return { uniqueModelId: model.id, contextWindow: resolveInputWindow(model) ?? null }
  if (!isUniqueModelId(uniqueModelId)) {
    logger.warn('compression modelId is not a valid UniqueModelId', { uniqueModelId })
    return null
  }
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  try {
    const contextWindow = resolveInputWindow(modelService.getByKey(providerId, modelId)) ?? null
    return { uniqueModelId, contextWindow }
  } catch (error) {
    const reason = getErrorMessage(error)
    logger.warn('compression provider/model lookup failed', { providerId, modelId, reason })
    return null
  }
}
