import type { FileHandle } from '@shared/data/file'
import { FILE_PROCESSOR_IDS, type FileProcessorId } from '@shared/data/preference'
import { KnownError } from '@shared/errors/failureKinds'
import type { fileProcessingRoutes } from '@shared/ipc/fileProcessing'
import type { HandlersOf } from '@shared/ipc/define'
import { delay } from '@shared/utils/delay'

import { application } from '../../core/application'
import { BaseService, DependsOn, Injectable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import type { EnqueueOptions } from '../../services/jobs/jobHandler'
import { assertFileTypeSupported, resolveFileProcessingFileInfo } from './fileInfo'
import { backgroundJobHandler, remotePollJobHandler } from './processingJobs'
import { processorRegistry, resolveUsableProcessor } from './processors'
import type { FileProcessingJobInput, PreparedTask, ProcessorOutput } from './types'

const logger = loggerService.withContext('FileProcessingService')

/** How long the text of a picture is remembered. */
const CACHE_TTL_MS = 24 * 60 * 60_000
/** Photos full of leaves or noise look like very many letters, and a chat waits for them. */
const OCR_PATIENCE_MS = 60_000
const REMOTE_POLL_INTERVAL_MS = 2000
const REMOTE_POLL_TIMEOUT_MS = 5 * 60_000

type StartRequest = Omit<FileProcessingJobInput, 'processorId'> & { processorId?: FileProcessorId }

/** Documents as Markdown and pictures as text, by the services and programs that the person has set up. */
@Injectable('FileProcessingService')
@DependsOn(['JobManager', 'PreferenceService'])
export class FileProcessingService extends BaseService {
  /** What can't work fails here, before there is a job. */
  async startJob(
    { feature, file, output, context, processorId }: StartRequest,
    options: Pick<EnqueueOptions, 'parentId' | 'idempotencyKey'> = {},
  ) {
    if (feature === 'document_to_markdown' && output?.kind !== 'path') {
      throw new Error("File processing feature 'document_to_markdown' requires a path output target")
    }
    const { config, handler } = await resolveUsableProcessor(feature, processorId)
    assertFileTypeSupported(config, feature, await resolveFileProcessingFileInfo(file))
    const type = handler.mode === 'background' ? 'file-processing.background' : 'file-processing.remote-poll'
    const input: FileProcessingJobInput = {
      feature,
      file,
      processorId: config.id,
      ...(output && { output }),
      ...(context && { context }),
    }
    const { id, snapshot } = application.get('JobManager').enqueue(type, input, options)
    logger.debug('Enqueued file processing job', {
      jobId: id,
      type,
      feature,
      processorId: config.id,
      file,
      output,
    })
    return snapshot
  }

  /** The text of a picture, at once. That of a kept file is read once. */
  async ocrImage(file: FileHandle, signal?: AbortSignal): Promise<string> {
    const cache = application.get('CacheService')
    const key = file.kind === 'entry' && (await ocrKey(file.entryId))
    const known = key ? cache.get<string>(key) : undefined
    if (known !== undefined) return known

    const { config, handler } = await resolveUsableProcessor('image_to_text')
    const info = await resolveFileProcessingFileInfo(file)
    assertFileTypeSupported(config, 'image_to_text', info)
    const task = await handler.prepare(info, config, signal)
    logger.debug('Running inline OCR', { processorId: config.id, mode: task.mode })
    const patience = AbortSignal.timeout(OCR_PATIENCE_MS)
    const output = await runToEnd(task, signal ? AbortSignal.any([signal, patience]) : patience).catch(
      (error) => {
        // Else every further question in that conversation would wait as long.
        if (key && patience.aborted && !signal?.aborted) cache.set(key, '', CACHE_TTL_MS)
        throw error
      },
    )
    if (output.kind !== 'text') throw new Error(`File processor ${config.id} gave no text`)
    if (key) cache.set(key, output.text, CACHE_TTL_MS)
    return output.text
  }

  async listAvailableProcessors(): Promise<{ processorIds: FileProcessorId[] }> {
    const available = await Promise.all(FILE_PROCESSOR_IDS.map((id) => processorRegistry[id].isAvailable()))
    return { processorIds: FILE_PROCESSOR_IDS.filter((_id, index) => available[index]) }
  }

  protected override onInit(): void {
    const manager = application.get('JobManager')
    manager.registerHandler('file-processing.background', backgroundJobHandler)
    manager.registerHandler('file-processing.remote-poll', remotePollJobHandler)
    logger.info('File processing service initialized')
  }
}

async function ocrKey(entryId: string): Promise<string> {
  const { mtime, size } = await application.get('FileManager').getVersion(entryId)
  return `ocr-extraction:${entryId}:${mtime}:${size}`
}

async function runToEnd(task: PreparedTask, signal: AbortSignal): Promise<ProcessorOutput> {
  if (task.mode === 'background') return task.execute({ signal, reportProgress: () => {} })
  let { providerTaskId, remoteContext } = await task.startRemote(signal)
  for (const giveUpAt = Date.now() + REMOTE_POLL_TIMEOUT_MS; Date.now() < giveUpAt;) {
    await delay(REMOTE_POLL_INTERVAL_MS, signal)
    const result = await task.pollRemote({ providerTaskId, remoteContext }, signal)
    if (result.status === 'completed') return result.output
    if (result.status === 'failed') throw new Error(result.error || 'OCR failed')
    remoteContext = result.remoteContext ?? remoteContext
  }
  throw new KnownError('too_slow', 'OCR timed out')
}

const service = () => application.get('FileProcessingService')

export const fileProcessingHandlers: HandlersOf<typeof fileProcessingRoutes> = {
  'file_processing.list_available_processors': () => service().listAvailableProcessors(),
  'file_processing.start_job': (request) => service().startJob(request),
}
