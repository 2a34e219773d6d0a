import type { FileType } from '../file/fileType'
import {
  FILE_PROCESSOR_IDS,
  type FileProcessorFeature,
  type FileProcessorId,
  type FileProcessorOverride,
} from '../preference/preferenceTypes'

const FILE_PROCESSOR_TYPES = ['api', 'builtin'] as const
type FileProcessorType = (typeof FILE_PROCESSOR_TYPES)[number]

interface FileProcessorCapability {
  feature: FileProcessorFeature
  /** Types of files that the processor accepts. */
  inputs: readonly FileType[]
  apiHost?: string
  modelId?: string
}

interface FileProcessorPreset {
  /** "api": an online service; "builtin": runs on this computer. */
  type: FileProcessorType
  capabilities: readonly FileProcessorCapability[]
}

/** A preset with the user's settings applied. */
export interface FileProcessorConfig extends FileProcessorPreset {
  id: FileProcessorId
  apiKeys?: readonly string[]
  options?: FileProcessorOverride['options']
}

const readsPictures = (service: Pick<FileProcessorCapability, 'apiHost' | 'modelId'> = {}) =>
  ({ feature: 'image_to_text', inputs: ['image'], ...service }) as const
const readsDocuments = (service: Pick<FileProcessorCapability, 'apiHost' | 'modelId'>) =>
  ({ feature: 'document_to_markdown', inputs: ['document'], ...service }) as const

const builtin: FileProcessorPreset = { type: 'builtin', capabilities: [readsPictures()] }

/** Models of the PaddleOCR service; it uses the first when none is named. */
export const PADDLE_OCR_MODELS: Record<FileProcessorFeature, readonly [string, ...string[]]> = {
  image_to_text: ['PP-OCRv6', 'PP-OCRv5'],
  document_to_markdown: ['PaddleOCR-VL-1.6', 'PaddleOCR-VL-1.5', 'PaddleOCR-VL', 'PP-StructureV3'],
}

const PADDLE_HOST = 'https://paddleocr.aistudio-app.com'
const MISTRAL = { apiHost: 'https://api.mistral.ai', modelId: 'mistral-ocr-latest' }

export const PRESETS_FILE_PROCESSORS: Record<FileProcessorId, FileProcessorPreset> = {
  tesseract: builtin,
  system: builtin,
  paddleocr: {
    type: 'api',
    capabilities: [readsPictures({ apiHost: PADDLE_HOST }), readsDocuments({ apiHost: PADDLE_HOST })],
  },
  'local-paddleocr': builtin,
  ovocr: builtin,
  mineru: {
    type: 'api',
    capabilities: [readsDocuments({ apiHost: 'https://mineru.net', modelId: 'vlm' })],
  },
  doc2x: {
    type: 'api',
    capabilities: [readsDocuments({ apiHost: 'https://v2.doc2x.noedgeai.com' })],
  },
  mistral: { type: 'api', capabilities: [readsDocuments(MISTRAL), readsPictures(MISTRAL)] },
  'open-mineru': {
    type: 'api',
    capabilities: [readsDocuments({ apiHost: 'http://127.0.0.1:8000' })],
  },
}

type Overrides = Partial<Record<FileProcessorId, FileProcessorOverride>>

/**
 * Applies the user's settings to a preset. Missing fields keep the preset's values, and features that the preset lacks
 * are ignored.
 */
export function mergeFileProcessor(id: FileProcessorId, overrides: Overrides): FileProcessorConfig {
  const { type, capabilities } = PRESETS_FILE_PROCESSORS[id]
  const { apiKeys, options, capabilities: changed } = overrides[id] ?? {}
  return {
    id,
    type,
    capabilities: capabilities.map((capability) => {
      const { apiHost = capability.apiHost, modelId = capability.modelId } =
        changed?.[capability.feature] ?? {}
      return {
        ...capability,
        ...(apiHost !== undefined && { apiHost }),
        ...(modelId !== undefined && { modelId }),
      }
    }),
    ...(apiKeys && { apiKeys }),
    ...(options && { options }),
  }
}

/** Whether a document processor can be used: all need an API key except a self-hosted server. */
export const isReadyDocumentReader = ({ id, apiKeys = [] }: FileProcessorConfig): boolean =>
  id === 'open-mineru' || apiKeys.length > 0

/** The default processor for text in images: the system's own is faster and knows more languages, where it exists. */
export const getUsualPictureReader = (canSystemRead: boolean): FileProcessorId =>
  canSystemRead ? 'system' : 'tesseract'

export const isFileProcessorId = (id: unknown): id is FileProcessorId =>
  (FILE_PROCESSOR_IDS as readonly unknown[]).includes(id)
