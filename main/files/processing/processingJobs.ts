import type { FileProcessorId } from '@shared/data/preference'
import { delay } from '@shared/utils/delay'

import { loggerService } from '../../core/logger'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import { createFileProcessingArtifact, type FileProcessingJobOutput } from './artifacts'
import { assertFileTypeSupported, resolveFileProcessingFileInfo } from './fileInfo'
import { resolveUsableProcessor } from './processors'
import type {
  BackgroundTask,
  FileProcessingJobInput,
  PreparedTask,
  RemoteContext,
  RemotePollTask,
  RemoteState,
} from './types'

const logger = loggerService.withContext('FileProcessingJobs')

/** The first looks come sooner: many documents are short. */
const POLL_INTERVALS_MS = [300, 700, 1500, 3000]

type Job = JobContext<FileProcessingJobInput>

/** For processors that do their work in one call. */
export const backgroundJobHandler: JobHandler<FileProcessingJobInput> = {
  recovery: 'retry',
  defaultConcurrency: 2,
  defaultTimeoutMs: 30 * 60_000,
  async execute(job): Promise<FileProcessingJobOutput> {
    const { signal } = job
    const prepared = await prepare(job, 'background')
    const output = await prepared.execute({
      signal,
      reportProgress: (progress) => job.reportProgress(progress),
    })
    signal.throwIfAborted()
    return createFileProcessingArtifact(job.jobId, job.input, output, signal)
  },
}

/** For services that work on their own side. After a restart the same work is asked about, and not paid again. */
export const remotePollJobHandler: JobHandler<FileProcessingJobInput> = {
  recovery: 'retry',
  // A run that the network breaks off goes on where it was.
  defaultRetryPolicy: { maxAttempts: 5 },
  defaultConcurrency: 5,
  defaultTimeoutMs: 60 * 60_000,
  async execute(job): Promise<FileProcessingJobOutput> {
    const { jobId, signal, input, reportProgress } = job
    const prepared = await prepare(job, 'remote-poll')
    const task = await startOrResume(job, prepared)
    for (let round = 0; ; round += 1) {
      signal.throwIfAborted()
      const result = await prepared.pollRemote(task, signal)
      if (result.status === 'completed') {
        return createFileProcessingArtifact(jobId, input, result.output, signal)
      }
      if (result.status === 'failed') {
        const silence = `${input.processorId} ${input.feature} failed (no diagnostic, providerTaskId=${task.providerTaskId})`
        throw new Error(result.error?.trim() || silence)
      }
      reportProgress(result.progress, { stage: 'polling' })
      if (result.remoteContext && result.remoteContext !== task.remoteContext) {
        task.remoteContext = result.remoteContext
        await job.patchMetadata({ remoteState: toPersistable(task) })
      }
      await delay(POLL_INTERVALS_MS[round] ?? POLL_INTERVALS_MS.at(-1)!, signal)
    }
  },
}

interface RemoteTask {
  providerTaskId: string
  remoteContext: RemoteContext
}

async function startOrResume(job: Job, prepared: RemotePollTask): Promise<RemoteTask> {
  const stored = job.metadata['remoteState'] as RemoteState | undefined
  if (stored?.providerTaskId) {
    const { providerTaskId, stage } = stored
    logger.debug('Resumed remote-poll job from persisted state', { jobId: job.jobId, providerTaskId, stage })
    return rehydrate(job.input.processorId, stored, prepared.service)
  }
  const { providerTaskId, remoteContext, progress } = await prepared.startRemote(job.signal)
  const task = { providerTaskId, remoteContext }
  await job.patchMetadata({ remoteState: toPersistable(task) })
  job.reportProgress(progress, { stage: 'started' })
  return task
}

/** Without the key, which stands in the settings. */
function toPersistable({ providerTaskId, remoteContext }: RemoteTask): RemoteState {
  const { apiHost, stage } = remoteContext
  return { providerTaskId, apiHost, ...(stage && { stage }) }
}

/** The key is that of the settings, and belongs to the host of the settings: no other may see it. */
function rehydrate(
  processorId: FileProcessorId,
  { providerTaskId, ...state }: RemoteState,
  { apiHost, apiKey }: RemoteContext,
): RemoteTask {
  if (!state.apiHost) throw new Error(`${processorId} rehydrate: missing apiHost in persisted remote state`)
  if (state.apiHost !== apiHost) {
    throw new Error(
      `The address of ${processorId} was changed while it was at work. Start the conversion again.`,
    )
  }
  return { providerTaskId, remoteContext: { ...state, apiKey } }
}

type TaskOf<Mode> = Mode extends 'background' ? BackgroundTask : RemotePollTask

/** The settings may have changed since the job was made. */
async function prepare<Mode extends PreparedTask['mode']>(
  { input, signal }: Job,
  mode: Mode,
): Promise<TaskOf<Mode>> {
  const { feature, processorId, context } = input
  const { config, handler } = await resolveUsableProcessor(feature, processorId)
  const file = await resolveFileProcessingFileInfo(input.file)
  assertFileTypeSupported(config, feature, file)
  const prepared = await handler.prepare(file, config, signal, context)
  if (handler.mode !== mode || prepared.mode !== mode) {
    throw new Error(`File processor ${processorId} no longer does ${feature} as it did when the job began`)
  }
  return prepared as TaskOf<Mode>
}
