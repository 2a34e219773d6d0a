import type { FileHandle } from '@shared/data/file'
import type { FileProcessorConfig } from '@shared/data/fileProcessing'
import type { FileProcessorFeature, FileProcessorId } from '@shared/data/preference'

import type { FileInfo } from './fileInfo'

/** What is asked of a processor, as the job keeps it. */
export interface FileProcessingJobInput {
  feature: FileProcessorFeature
  file: FileHandle
  processorId: FileProcessorId
  /** Where the Markdown goes. */
  output?: { kind: 'path'; path: string }
  context?: CallerContext
}

interface CallerContext {
  /** Names the caller's own record; some services want one. */
  dataId: string
}

/** What a processor gives back. */
export type ProcessorOutput =
  | { kind: 'text'; text: string }
  | { kind: 'markdown'; markdownContent: string }
  | { kind: 'response-zip'; response: Response }
  | { kind: 'remote-zip-url'; downloadUrl: string; configuredApiHost: string }

export interface BackgroundTask {
  mode: 'background'
  execute(context: { signal: AbortSignal; reportProgress(progress: number): void }): Promise<ProcessorOutput>
}

/** Where a service is asked, and with what. The key is never stored. */
export interface RemoteContext {
  apiHost: string
  apiKey: string
  stage?: string
}
export type RemoteState = { providerTaskId: string } & Omit<RemoteContext, 'apiKey'>

export type PollResult =
  | { status: 'pending' | 'processing'; progress: number; remoteContext?: RemoteContext }
  | { status: 'failed'; error?: string }
  | { status: 'completed'; output: ProcessorOutput }

/** Work that a service does on its own side, and that is asked about. */
export interface RemotePollTask {
  mode: 'remote-poll'
  /** As the settings have it now; a task that was begun earlier is asked about with this key. */
  service: RemoteContext
  startRemote(signal?: AbortSignal): Promise<{
    providerTaskId: string
    status: 'pending' | 'processing'
    progress: number
    remoteContext: RemoteContext
  }>
  pollRemote(
    task: { providerTaskId: string; remoteContext: RemoteContext },
    signal?: AbortSignal,
  ): Promise<PollResult>
}

export type PreparedTask = BackgroundTask | RemotePollTask

/** What a processor does for one feature. */
export interface CapabilityHandler {
  mode: PreparedTask['mode']
  /** Throws when the file, the settings or this computer won't do. */
  prepare(
    file: FileInfo,
    config: FileProcessorConfig,
    signal?: AbortSignal,
    context?: CallerContext,
  ): PreparedTask | Promise<PreparedTask>
}

export interface Processor {
  /** Whether it could work on this computer. */
  isAvailable(): boolean | Promise<boolean>
  capabilities: Partial<Record<FileProcessorFeature, CapabilityHandler>>
}
