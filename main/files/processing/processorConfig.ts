import {
  type FileProcessorConfig,
  getUsualPictureReader,
  isReadyDocumentReader,
  mergeFileProcessor,
} from '@shared/data/fileProcessing'
import type { FileProcessorFeature, FileProcessorId } from '@shared/data/preference'

import { application } from '../../core/application'
import { isLinux } from '../../core/platform'

/** What the person has set up of the processors, laid over what comes with the application. */

const DEFAULT_PROCESSOR_KEY_BY_FEATURE = {
  document_to_markdown: 'feature.file_processing.default_document_to_markdown_processor',
  image_to_text: 'feature.file_processing.default_image_to_text_processor',
} as const

const getFileProcessorConfigById = (id: FileProcessorId): FileProcessorConfig =>
  mergeFileProcessor(id, application.get('PreferenceService').get('feature.file_processing.overrides'))

/** The one that is asked for, else the one that was chosen for the feature. */
export function resolveFileProcessor(
  feature: FileProcessorFeature,
  requestedId?: FileProcessorId,
): FileProcessorConfig {
  const chosen = application.get('PreferenceService').get(DEFAULT_PROCESSOR_KEY_BY_FEATURE[feature])
  const fallback = feature === 'image_to_text' ? getUsualPictureReader(!isLinux) : undefined
  const id = requestedId ?? chosen ?? fallback
  if (!id) throw new Error(`Default file processor for ${feature} is not configured`)
  return getFileProcessorConfigById(id)
}

/** What a new knowledge base begins with: the chosen one, unless it still lacks its key. */
export function findDefaultDocumentReader(): FileProcessorId | null {
  const id = application.get('PreferenceService').get(DEFAULT_PROCESSOR_KEY_BY_FEATURE.document_to_markdown)
  return id && isReadyDocumentReader(getFileProcessorConfigById(id)) ? id : null
}

// ---- for processors -------------------------------------------------------------------------------------

export function getCapability({ id, capabilities }: FileProcessorConfig, feature: FileProcessorFeature) {
  const capability = capabilities.find((each) => each.feature === feature)
  if (!capability) throw new Error(`File processor ${id} does not support ${feature}`)
  return capability
}

/** Where a service is asked, and with what. */
export function getService(config: FileProcessorConfig, feature: FileProcessorFeature) {
  const { apiHost, modelId } = getCapability(config, feature)
  const apiKey = findApiKey(config)
  if (!apiKey) throw new Error(`File processor ${config.id} has no API key. Add one in the settings.`)
  return { apiHost: requireApiHost(config, apiHost), apiKey, modelId: modelId?.trim() || undefined }
}

export function requireApiHost({ id }: FileProcessorConfig, apiHost: string | undefined): string {
  const host = apiHost?.trim().replace(/\/+$/, '')
  if (host) return host
  throw new Error(`File processor ${id} has no API host. Set one in the settings.`)
}

export const findApiKey = ({ apiKeys = [] }: FileProcessorConfig): string | undefined =>
  apiKeys.map((key) => key.trim()).find(Boolean)
