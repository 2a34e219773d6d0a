import { PRESETS_FILE_PROCESSORS } from '@shared/data/fileProcessing'
import {
  FILE_PROCESSOR_IDS,
  type FileProcessorFeature,
  type FileProcessorId,
  type FileProcessorOverride,
} from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { readList, readText } from '../legacyValues'
import type { Settings } from './PreferencesMigrator'
import { splitKeys, trimmed } from './webSearch'

interface Entered {
  keys: string[]
  langs?: string[]
  feature: FileProcessorFeature
  apiHost?: string
  modelId?: string
}

/** Services that read documents and those that read pictures stood in two lists. */
export function mergeFileProcessingOverrides(documentServices: unknown, ocrServices: unknown): Settings {
  const overrides: Partial<Record<FileProcessorId, FileProcessorOverride>> = {}
  const add = (
    service: unknown,
    read: (service: Record<string, unknown>, id: FileProcessorId) => Entered,
  ) => {
    const id = isRecord(service) && FILE_PROCESSOR_IDS.find((known) => known === service.id)
    if (id) overrides[id] = merge(overrides[id], id, read(service, id))
  }
  for (const service of readList(documentServices)) add(service, readDocumentService)
  for (const service of readList(ocrServices)) add(service, readOcrService)
  const entered = Object.entries(overrides).filter(([, override]) => Object.keys(override).length > 0)
  return entered.length > 0 ? { 'feature.file_processing.overrides': Object.fromEntries(entered) } : {}
}

function readDocumentService(service: Record<string, unknown>, id: FileProcessorId): Entered {
  const readsDocuments = PRESETS_FILE_PROCESSORS[id].capabilities.some(
    ({ feature }) => feature === 'document_to_markdown',
  )
  return {
    keys: splitKeys(service.apiKey),
    langs: isRecord(service.options) ? readLangs(service.options.langs) : [],
    feature: readsDocuments ? 'document_to_markdown' : 'image_to_text',
    apiHost: trimmed(service.apiHost),
    modelId: trimmed(service.model),
  }
}

function readOcrService({ config }: Record<string, unknown>): Entered {
  const { accessToken, apiUrl, langs, api } = isRecord(config) ? config : {}
  const { apiKey, apiHost } = isRecord(api) ? api : {}
  return {
    keys: [...splitKeys(accessToken), ...splitKeys(apiKey)],
    langs: readLangs(langs),
    feature: 'image_to_text',
    apiHost: trimmed(apiHost) || trimmed(apiUrl),
  }
}

function merge(
  known: FileProcessorOverride = {},
  id: FileProcessorId,
  { keys, langs = [], feature, apiHost, modelId }: Entered,
): FileProcessorOverride {
  const preset = PRESETS_FILE_PROCESSORS[id].capabilities.find((capability) => capability.feature === feature)
  const capability = {
    ...known.capabilities?.[feature],
    ...(apiHost && apiHost !== preset?.apiHost && { apiHost }),
    ...(modelId && modelId !== preset?.modelId && { modelId }),
  }
  // The address of this service was another then.
  const isOwn = id !== 'paddleocr' && preset && Object.keys(capability).length > 0
  const apiKeys = [...new Set([...(known.apiKeys ?? []), ...keys])]
  return {
    ...known,
    ...(apiKeys.length > 0 && { apiKeys }),
    ...(isOwn && { capabilities: { ...known.capabilities, [feature]: capability } }),
    ...(langs.length > 0 && { options: { langs } }),
  }
}

/** A list, or a record that says yes or no to each language. */
const readLangs = (langs: unknown): string[] =>
  isRecord(langs)
    ? Object.keys(langs).filter((lang) => langs[lang] === true)
    : readList(langs).flatMap((lang) => readText(lang) ?? [])
