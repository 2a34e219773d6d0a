import { parseUniqueModelId } from '@shared/data/model'
import { sourceSnapshotForAssistant } from '@shared/data/usage'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { jobService } from '../../data/job/JobService'
import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { getActiveSpan } from '../observability/spans'
import { generationAborted } from '../providers/images/ImageTaskTransport'
import type { RequestRecords } from '../requests/records'
import {
  awaitedImageJobs,
  type Caller,
  IMAGE_GENERATION_JOB,
  type ImageJobInput,
  type ImageJobOutput,
} from './imageGenerationJob'
import type { ImageRequest, ImageResult } from './ImageRequest'
import { keepImage, loadImage } from './loadImage'
import { type ParamValues, type StructuredValues, toRequestSize } from './paramValues'

const logger = loggerService.withContext('AiService')

/** Leaves the work to a job, and waits for it as long as the program runs. */
export async function generateImageViaJob(
  request: ImageRequest,
  { model, assistant }: Pick<RequestRecords, 'model' | 'assistant'>,
  { n = 1, size, seed }: StructuredValues,
  vendorBag: ParamValues,
): Promise<ImageResult> {
  const { prompt, mode = 'generate', inputImages = [], mask, cleanupPolicy, requestOptions } = request
  const created: string[] = []
  const keepInput = async (image: string): Promise<string> => {
    const { id } = await keepImage(await loadImage(image), 'delete_when_unreferenced')
    created.push(id)
    return id
  }

  const caller: Caller = { span: getActiveSpan() }
  const enqueue = async () => {
    const results = await Promise.allSettled(inputImages.map(keepInput))
    const inputFileIds = results.map((result) => {
      if (result.status === 'rejected') throw result.reason
      return result.value
    })
    const maskFileId = mask ? await keepInput(mask) : undefined
    const input: ImageJobInput = {
      uniqueModelId: model.id,
      prompt,
      n,
      seed,
      providerParams: vendorBag,
      cleanupPolicy,
      ...withoutAbsent({
        size: toRequestSize(size),
        inputFileIds: inputFileIds.length > 0 ? inputFileIds : undefined,
        maskFileId,
        modelDescriptor: describeModel(model.id, mode),
        source: sourceSnapshotForAssistant(assistant) ?? undefined,
      }),
    }
    return application.get('DbService').withWriteTx((tx) => {
      const job = application.get('JobManager').enqueueTx(tx, IMAGE_GENERATION_JOB, input)
      jobService.addFileRefsTx(tx, [
        ...inputFileIds.map((fileEntryId) => ({ fileEntryId, sourceId: job.id, role: 'input' as const })),
        ...(maskFileId ? [{ fileEntryId: maskFileId, sourceId: job.id, role: 'mask' as const }] : []),
      ])
      awaitedImageJobs.set(job.id, caller)
      return job
    })
  }
  const job = await enqueue().catch(async (error: unknown) => {
    await deleteImageInputEntries(created)
    throw error
  })

  const signal = requestOptions?.signal
  const cancel = () =>
    void application
      .get('JobManager')
      .cancel(job.id, 'aborted by user')
      .catch(() => {})
  if (signal?.aborted) cancel()
  else signal?.addEventListener('abort', cancel, { once: true })
  try {
    const { status, output, error } = await job.finished
    if (status === 'cancelled') throw generationAborted()
    if (status !== 'completed') throw caller.failure ?? new Error(error?.message || 'Image generation failed')
    return { files: (output as ImageJobOutput | null)?.files ?? [] }
  } finally {
    signal?.removeEventListener('abort', cancel)
    awaitedImageJobs.delete(job.id)
  }
}

function describeModel(uniqueModelId: string, mode: string): ImageJobInput['modelDescriptor'] {
  const { providerId, modelId: id } = parseUniqueModelId(uniqueModelId)
  const support = providerRegistryService.getImageGenerationSupport(providerId, id)
  const transport = support?.modes[mode]?.vendorTransport
  return transport && { id, mode, ...transport }
}

async function deleteImageInputEntries(ids: readonly string[]): Promise<void> {
  const files = application.get('FileManager')
  await Promise.all(
    ids.map((id) =>
      files.permanentDelete(id).catch((error: unknown) => {
        logger.warn('Failed to delete image input entry', { id, error })
      }),
    ),
  )
}
