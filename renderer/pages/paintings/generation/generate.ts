import {
  buildParamsSchema,
  createUniqueModelId,
  getRawModelId,
  type ImageGenerationSupport,
  type Model,
} from '@shared/data/model'
import type { FileEntry } from '@shared/data/file'

import { uuid } from '@renderer/components/kit'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { getEffectiveMode } from '../parameters/fields'
import { keepInput, type PaintingData, type PaintingFile } from '../records/painting'
import { PaintingGenerateError } from './paintingErrors'

const logger = loggerService.withContext('PaintingGeneration')

interface Generation {
  output: FileEntry[]
  /** The given pictures, which are kept now. */
  input: PaintingFile[]
}

/** Some models change a picture without being told how; all others want words. */
export function isPromptMissing(
  { prompt, mode: wanted }: PaintingData,
  support: ImageGenerationSupport | null | undefined,
): boolean {
  const mode = getEffectiveMode(support, wanted)
  const entry = mode === undefined ? undefined : support?.modes[mode]
  return !prompt.trim() && (entry?.requirePrompt ?? true)
}

/** Checks what the person has asked for, and has the model draw it. */
export async function paintingGenerate(painting: PaintingData, signal: AbortSignal): Promise<Generation> {
  const model = await findModel(painting)
  const support = await readSupport(painting)
  const mode = getEffectiveMode(support, painting.mode)
  const prompt = painting.prompt.trim()
  const entry = mode === undefined ? undefined : support?.modes[mode]

  const images = painting.inputFiles.filter(({ id, path }) => id ?? path)
  const checkedMode = mode ?? (images.length > 0 ? 'edit' : 'generate')
  if (entry?.maxInputImages !== undefined && images.length > entry.maxInputImages) {
    throw new PaintingGenerateError('INPUT_IMAGE_LIMIT_EXCEEDED')
  }
  if (checkedMode !== 'generate' && images.length === 0)
    throw new PaintingGenerateError('EDIT_IMAGE_REQUIRED')
  if (isPromptMissing(painting, support)) throw new PaintingGenerateError('PROMPT_REQUIRED')

  const input = await Promise.all(images.map(keepInput))
  const inputImages = await Promise.all(input.map(readAsDataUrl))
  signal.throwIfAborted()
  const requestId = uuid()
  const abort = () => void ipcApi.request('ai.image.abort', { requestId })
  signal.addEventListener('abort', abort, { once: true })
  try {
    const { files } = await ipcApi.request('ai.image.generate', {
      requestId,
      payload: {
        uniqueModelId: model.id,
        prompt,
        ...(mode && { mode }),
        paramValues: toParamValues(painting.params, support, mode),
        cleanupPolicy: 'delete_when_unreferenced',
        ...(inputImages.length > 0 && { inputImages }),
      },
    })
    signal.throwIfAborted()
    if (files.length === 0) throw new PaintingGenerateError('GENERATE_FAILED')
    return { output: files, input }
  } catch (error) {
    signal.throwIfAborted()
    throw error
  } finally {
    signal.removeEventListener('abort', abort)
  }
}

async function findModel({ providerId, model: wanted }: PaintingData): Promise<Model> {
  if (!providerId || !wanted) throw new PaintingGenerateError('MODEL_MISSING')
  const provider = await dataApiService.get('/providers/:providerId', { params: { providerId } })
  if (!provider.isEnabled) throw new PaintingGenerateError('PROVIDER_DISABLED', providerId)
  const models = await dataApiService.get('/models', { query: { providerId } })
  const model = models.find(
    (other) => getRawModelId(other) === wanted || other.id === createUniqueModelId(providerId, wanted),
  )
  if (!model?.isEnabled) throw new PaintingGenerateError('MODEL_UNAVAILABLE')
  return model
}

/** Without one the model decides what it takes. */
export async function readSupport({
  providerId,
  model: modelId,
}: Pick<PaintingData, 'providerId' | 'model'>): Promise<ImageGenerationSupport | null> {
  if (!providerId || !modelId) return null
  try {
    const support = await dataApiService.get(
      '/providers/:providerId/models/:modelId*/image-generation-support',
      { params: { providerId, modelId } },
    )
    return support ?? null
  } catch (error) {
    logger.warn('Failed to prefetch image-generation support', { providerId, modelId, error: String(error) })
    return null
  }
}

/** What the model takes of the values; a free size becomes "1024x768". */
function toParamValues(
  params: PaintingData['params'],
  support: ImageGenerationSupport | null,
  mode: string | undefined,
): Record<string, unknown> {
  const { data } = buildParamsSchema(support, mode).safeParse(params)
  const {
    customSize_width: width,
    customSize_height: height,
    ...values
  }: Record<string, unknown> = data ?? params
  if (values['size'] === 'custom') {
    const hasSides = typeof width === 'number' && typeof height === 'number'
    values['size'] = hasSides ? `${width}x${height}` : undefined
  }
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value != null && value !== ''))
}

async function readAsDataUrl({ id }: { id: string }): Promise<string> {
  const { content, mime } = await ipcApi.request('file.read', {
    handle: { kind: 'entry', entryId: id },
    options: { mode: 'full', encoding: 'base64' },
  })
  return `data:${mime};base64,${content as string}`
}
