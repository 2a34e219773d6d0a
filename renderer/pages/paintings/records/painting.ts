import { imageExts, splitFileName } from '@shared/data/file'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'
import type { Painting } from '@shared/data/painting'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { uuid } from '@renderer/components/kit'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'

import type { Params } from '../parameters/fields'

const logger = loggerService.withContext('PaintingRecords')

/** A file of a painting. One that can't be read at the moment has no path, and stays in its place. */
export interface PaintingFile {
  /** Absent until a chosen picture is kept. */
  id?: string
  path?: string
  name?: string
}

export interface PaintingData {
  id: string
  providerId: string
  /** As the service calls it. */
  model: string | undefined
  mode: string
  prompt: string
  params: Params
  files: readonly PaintingFile[]
  inputFiles: readonly PaintingFile[]
  /** Absent: a draft that nobody has stored. */
  persistedAt?: string
}

export const createDraft = (defaults: Pick<PaintingData, 'providerId' | 'model'>): PaintingData => ({
  id: uuid(),
  mode: 'generate',
  prompt: '',
  params: {},
  files: [],
  inputFiles: [],
  ...defaults,
})

export async function recordToPaintingData(record: Painting): Promise<PaintingData> {
  const [files, inputFiles] = await Promise.all([
    resolveFiles(record.files.output),
    resolveFiles(record.files.input),
  ])
  return {
    id: record.id,
    providerId: record.providerId,
    model: normalizeStoredPaintingModel(record.modelId),
    mode: 'generate',
    prompt: record.prompt,
    params: {},
    files,
    inputFiles,
    persistedAt: record.createdAt,
  }
}

/** Older rows name the provider, too. */
function normalizeStoredPaintingModel(modelId: unknown): string | undefined {
  const text = typeof modelId === 'string' ? modelId.trim() : ''
  if (!text) return undefined
  return isUniqueModelId(text) ? parseUniqueModelId(text).modelId : text
}

export const resolveFiles = (ids: readonly string[]): Promise<PaintingFile[]> =>
  Promise.all(ids.map(resolveFile))

async function resolveFile(id: string): Promise<PaintingFile> {
  try {
    const [entry, path] = await Promise.all([
      dataApiService.get('/files/entries/:id', { params: { id } }),
      window.api.file.getPhysicalPath({ id }),
    ])
    return { id, path, name: [entry.name, entry.ext].filter(Boolean).join('.') }
  } catch (error) {
    logger.warn('A file of a painting cannot be read now', { id, error: String(error) })
    return { id }
  }
}

export const idsOf = (files: readonly PaintingFile[]): string[] => files.flatMap(({ id }) => id ?? [])

/** A picture of the disk becomes a file of ours, so that the painting has it for good. */
export async function keepInput(file: PaintingFile): Promise<PaintingFile & { id: string }> {
  if (file.id) return { ...file, id: file.id }
  const { id } = await window.api.file.createInternalEntry({
    source: 'path',
    path: file.path!,
    cleanupPolicy: 'delete_when_unreferenced',
  })
  return { ...file, id, path: await window.api.file.getPhysicalPath({ id }) }
}

export const isPicture = ({ name }: File): boolean =>
  imageExts.includes(`.${splitFileName(name).ext?.toLowerCase()}`)

/** The same for one that lies nowhere, as programs put it on the clipboard. */
export async function keepPicture(picture: File): Promise<PaintingFile> {
  const { name, ext } = splitFileName(picture.name)
  const data = new Uint8Array(await picture.arrayBuffer())
  const cleanupPolicy = 'delete_when_unreferenced'
  const { id } = await window.api.file.createInternalEntry({
    source: 'bytes',
    data,
    name,
    ext,
    cleanupPolicy,
  })
  return { id, name: picture.name, path: await window.api.file.getPhysicalPath({ id }) }
}

/** A picture is chosen once, however often it is added. */
export const withoutDoubles = (files: readonly PaintingFile[]): PaintingFile[] =>
  files.filter(({ path }, at) => !path || files.findIndex((other) => other.path === path) === at)

const records = new KeyedMutex()

/**
 * Writes of records go one after another, each from the record as it is then: a picture that has just come must not be
 * lost to a page that doesn't know of it yet.
 */
export const inTurn = <Result>(write: () => Promise<Result>): Promise<Result> =>
  records.runExclusive('paintings', write)

/** Writes what the user has changed of a stored painting. The pictures that were made are none of it. */
export function savePainting({ id, providerId, model, prompt, inputFiles, persistedAt }: PaintingData) {
  return inTurn(async () => {
    if (!persistedAt) return
    const params = { id }
    const { files } = await dataApiService.get('/paintings/:id', { params })
    const input = idsOf(await Promise.all(inputFiles.map(keepInput)))
    await dataApiService.patch('/paintings/:id', {
      params,
      body: { providerId, modelId: model ?? null, prompt, files: { output: files.output, input } },
    })
  })
}
