import type { ImageModelV4File } from '@ai-sdk/provider'
import type { CleanupPolicy, FileEntry } from '@shared/data/file'
import { parseUniqueModelId } from '@shared/data/model'
import type { AiUsageSource } from '@shared/data/usage'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { jobService } from '../../data/job/JobService'
import { modelService } from '../../data/model/ModelService'
import { providerService } from '../../data/provider/ProviderService'
import { aiUsageRecordService } from '../../data/usage/AiUsageRecordService'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import { hideKeys } from '../core/hideKeys'
import { type Span, withActiveSpan } from '../observability/spans'
import { traceRequests } from '../observability/traceModelCalls'
import { refuseFailures } from '../providers/fetch/refusals'
import {
  generationAborted,
  type ImageModelDescriptor,
  type ImageSubmitInput,
  type ImageTaskTransport,
  pollCancellably,
} from '../providers/images/ImageTaskTransport'
import { resolveImageTransport } from '../providers/images/transports'
import { resolveProviderAiSdkConfig } from '../providers/sdkConfig'
import { createCaptureContext } from '../requests/usageRecording'
import { findImageService } from './imageServices'
import { keepImage, loadImage } from './loadImage'

const logger = loggerService.withContext('ImageGenerationJob')

export const IMAGE_GENERATION_JOB = 'image-generation.generate'

export interface ImageJobInput {
  uniqueModelId: string
  prompt: string
  n: number
  size?: string
  seed?: number
  inputFileIds?: string[]
  maskFileId?: string
  modelDescriptor?: ImageModelDescriptor
  source?: AiUsageSource
  providerParams: Record<string, unknown>
  cleanupPolicy: CleanupPolicy
}

export interface ImageJobOutput {
  files: FileEntry[]
}

/**
 * What a run leaves to the next one. The service is asked for the pictures once: a second run goes on where the first
 * one was, and never pays again.
 */
interface Progress {
  isSubmitted?: boolean
  taskId?: string
  imageUrls?: string[]
  /** File entries, by the place of the picture. */
  kept?: Record<string, string>
}

export interface Caller {
  /** In which it waits. */
  span?: Span
  /** As it was thrown: a job keeps only its words, and pages explain more than these. */
  failure?: unknown
}

/** Jobs whose caller is still there. */
export const awaitedImageJobs = new Map<string, Caller>()

export const imageGenerationJobHandler: JobHandler<ImageJobInput> = {
  execute,
  // Services make several pictures at once, and some take minutes for one.
  defaultConcurrency: 4,
  // A failure is told at once; after a restart the job goes on all the same.
  defaultRetryPolicy: { maxAttempts: 1 },
  recovery: 'retry',
  onSettled({ jobId, status, output }) {
    if (status !== 'completed' || awaitedImageJobs.has(jobId)) return
    keepForGood((output as ImageJobOutput).files)
  },
}

/** Nobody is left who would refer to these files, and they are paid for. */
export function keepForGood(files: readonly FileEntry[]): void {
  for (const { id } of files) {
    if (fileEntryService.findById(id)) fileEntryService.update(id, { cleanupPolicy: 'manual' })
  }
}

async function execute(job: JobContext<ImageJobInput>): Promise<ImageJobOutput> {
  const caller = awaitedImageJobs.get(job.jobId)
  try {
    return await (caller?.span ? withActiveSpan(caller.span, () => draw(job)) : draw(job))
  } catch (error) {
    if (caller) caller.failure = error
    throw error
  }
}

async function draw(job: JobContext<ImageJobInput>): Promise<ImageJobOutput> {
  const { jobId, input } = job
  const { providerId, modelId } = parseUniqueModelId(input.uniqueModelId)
  const provider = providerService.getByProviderId(providerId)
  const model = modelService.getByKey(providerId, modelId)
  const resolved = await resolveProviderAiSdkConfig(provider, model)
  const { credentialReceipt } = resolved
  const config = traceRequests(resolved.config)
  const context = createCaptureContext({
    provider,
    model,
    sdkModelId: config.modelId,
    credentialReceipt,
    source: input.source ?? null,
    messageRef: null,
  })
  const start = Date.now()
  const transport = await resolveImageTransport(findImageService(provider, model) ?? '', {
    ...config.providerSettings,
    fetch: refuseFailures(config.providerSettings.fetch),
  })
  if (!transport) {
    throw new Error(`Image generation job: no async transport for '${providerId}' (model '${modelId}')`)
  }
  try {
    const urls = await requestImages(job, transport, config.modelId)
    aiUsageRecordService.recordInvocation({
      requestId: `custom-image:${jobId}`,
      context,
      modality: 'image',
      imageCount: urls.length,
      metrics: { timeCompletionMs: Math.max(0, Date.now() - start) },
      completedAt: Date.now(),
    })
    if (urls.length === 0) {
      throw new Error(`Image generation for '${modelId}' completed but returned no image URLs`)
    }
    const files = await downloadAndPersistImageUrls(job, urls, config.providerSettings.baseURL)
    job.reportProgress(100, { stage: 'done' })
    return { files }
  } catch (error) {
    throw hideKeys(error, config.providerSettings)
  }
}

async function requestImages(
  job: JobContext<ImageJobInput>,
  transport: ImageTaskTransport,
  modelId: string,
): Promise<string[]> {
  const { isSubmitted, taskId: earlier, imageUrls: known } = job.metadata as Progress
  if (known) return known
  if (earlier) return pollUntilDone(transport, earlier, job)
  if (isSubmitted) {
    throw new Error('The program ended while the image service was at work, and its answer is lost')
  }
  const submitInput = await buildSubmitInput(job.input, modelId, job.signal)
  await job.patchMetadata({ isSubmitted: true } satisfies Progress)
  const { imageUrls, taskId } = await transport.submit(submitInput)
  if (imageUrls) {
    // Pictures that came whole are stored right away; they are too large for here.
    const isShort = imageUrls.every((url) => /^https?:/.test(url))
    if (isShort) await job.patchMetadata({ imageUrls } satisfies Progress)
    return imageUrls
  }
  if (!taskId) {
    throw new Error(`Image generation submit for '${modelId}' returned neither imageUrls nor a taskId`)
  }
  await job.patchMetadata({ taskId } satisfies Progress)
  return pollUntilDone(transport, taskId, job)
}

async function buildSubmitInput(
  { inputFileIds, maskFileId, prompt, n, size, seed, modelDescriptor, providerParams }: ImageJobInput,
  modelId: string,
  signal: AbortSignal,
): Promise<ImageSubmitInput> {
  const [files, mask] = await Promise.all([
    inputFileIds && Promise.all(inputFileIds.map(readImageFile)),
    maskFileId ? readImageFile(maskFileId) : undefined,
  ])
  return { modelId, prompt, n, size, seed, files, mask, modelDescriptor, providerParams, signal }
}

async function readImageFile(id: string): Promise<ImageModelV4File> {
  const { content, mime } = await application.get('FileManager').read(id, { encoding: 'binary' })
  return { type: 'file', data: content, mediaType: mime }
}

function pollUntilDone(
  transport: ImageTaskTransport,
  taskId: string,
  { jobId, signal, input, reportProgress }: JobContext<ImageJobInput>,
): Promise<string[]> {
  if (!transport.poll) throw new Error('Image transport returned a task id but does not implement polling')
  const options = {
    signal,
    onProgress: (percent: number) => reportProgress(percent, { stage: 'polling' }),
    modelDescriptor: input.modelDescriptor,
  }
  // The end of the program aborts as well, and the next start wants the pictures.
  const isCancelled = () => jobService.getById(jobId)?.cancelRequested ?? true
  return pollCancellably(transport, taskId, options, isCancelled)
}

const DOWNLOAD_ATTEMPTS = 3

async function downloadAndPersistImageUrls(
  { input, metadata, signal, patchMetadata }: JobContext<ImageJobInput>,
  urls: readonly string[],
  apiHost?: string,
): Promise<FileEntry[]> {
  const kept = { ...(metadata as Progress).kept }
  const files: FileEntry[] = []
  for (const [at, url] of urls.entries()) {
    const earlier = kept[at] ? fileEntryService.findById(kept[at]) : null
    if (earlier) {
      files.push(earlier)
      continue
    }
    const image = await download(url, apiHost, signal)
    if (!image) continue
    const entry = await keepImage(image, input.cleanupPolicy)
    files.push(entry)
    kept[at] = entry.id
    await patchMetadata({ kept } satisfies Progress)
  }
  if (files.length === 0) {
    throw new Error(`Image generation produced ${urls.length} URL(s) but all downloads failed`)
  }
  if (files.length < urls.length) {
    logger.warn('Some generated image downloads failed', { requested: urls.length, persisted: files.length })
  }
  return files
}

async function download(url: string, apiHost: string | undefined, signal: AbortSignal) {
  // What is here already is kept, whoever has lost interest meanwhile.
  const isRemote = /^https?:/.test(url)
  for (let attempt = 1; ; attempt += 1) {
    if (isRemote && signal.aborted) throw generationAborted()
    try {
      return await loadImage(url, { apiHost, signal })
    } catch (error) {
      if (signal.aborted) throw generationAborted()
      if (attempt < DOWNLOAD_ATTEMPTS && isRemote) continue
      logger.warn('A generated image could not be fetched', { error: getErrorMessage(error) })
      return undefined
    }
  }
}
