import fs from 'node:fs/promises'

import {
  LOCAL_EMBEDDING_UNIQUE_MODEL_ID,
  type LocalModelKind,
  type LocalModelStatus,
  type LocalModelStatusInfo,
} from '@shared/data/localModel'
import { KnownError } from '@shared/errors/failureKinds'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { isDarwinX64 } from '../core/platform'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { chooseModelHub } from './downloadSources'
import type { InferenceServiceBase } from './InferenceServiceBase'
import { type CacheState, cacheState, getModelDir, REQUIRED_MODEL_FILES } from './localModels'
import { onnxRuntimeBinaryService } from './onnxRuntimeBinaryService'

const logger = loggerService.withContext('LocalModelDownloadService')

/** In megabytes, as the weights of the models' files. */
const RUNTIME_WEIGHT = 86

interface RunningDownload {
  outcome: Promise<'ready' | 'cancelled'>
  abortController: AbortController
  percent: number
}

/** Brings one kind of model to this computer and takes it away again. */
export class LocalModelDownloadService {
  private running: RunningDownload | undefined
  private lastDownloadFailed = false

  constructor(private readonly kind: LocalModelKind) {}

  getStatusInfo(): LocalModelStatusInfo {
    // The runtime has no build for these Macs.
    if (isDarwinX64) return { status: 'unsupported' }
    if (this.running) return { status: 'downloading', percent: this.running.percent }
    if (this.lastDownloadFailed) return { status: 'error', errorCode: 'download_failed' }
    const state = this.modelFilesState()
    if (state === 'absent') return { status: 'not_downloaded' }
    return state === 'ready' ? { status: 'ready' } : { status: 'error', errorCode: 'incomplete_cache' }
  }

  getStatus = (): LocalModelStatus => this.getStatusInfo().status

  /** For whoever needs the model now. One that is on its way is waited for. */
  async requireModel(): Promise<void> {
    await this.running?.outcome.catch(() => {}) // Whoever has started it hears of it.
    if (this.modelFilesState() === 'ready') return
    const message = `The local ${this.kind} model is not on this computer yet. Download it in the settings, under "Local models".`
    throw new KnownError('local_model_missing', message)
  }

  /** Who asks while a download runs waits for that one. */
  async download(): Promise<'ready' | 'cancelled'> {
    if (isDarwinX64) {
      throw new Error(`Local ${this.kind} model download is not supported on Intel Mac (darwin x64).`)
    }
    if (this.running) return this.running.outcome
    this.lastDownloadFailed = false
    const abortController = new AbortController()
    const outcome = this.run(abortController.signal)
    this.running = { outcome, abortController, percent: 0 }
    return outcome
  }

  cancel(): void {
    this.running?.abortController.abort(new Error('download cancelled'))
  }

  /** False while somebody uses it. */
  async remove(): Promise<boolean> {
    const inference = this.getInference()
    if (this.running || inference.isBusy) return false
    const release = this.acquireRemovalGuard()
    if (!release) return false
    try {
      await inference.terminateThen(() => removeFolder(getModelDir(this.kind)))
      this.lastDownloadFailed = false
      await onnxRuntimeBinaryService.removeIfUnused(isNeededBySiblingOf(this.kind))
      return true
    } finally {
      release()
      this.broadcast({ ...this.getStatusInfo(), percent: 0 })
    }
  }

  // ---- the working parts ------------------------------------------------------------------------------

  private async run(signal: AbortSignal): Promise<'ready' | 'cancelled'> {
    try {
      await this.performDownload(signal)
      return 'ready'
    } catch (error) {
      await this.cleanUp()
      if (signal.aborted) return 'cancelled'
      logger.error(`local ${this.kind} model download failed`, error)
      this.lastDownloadFailed = true
      throw error
    } finally {
      this.running = undefined
      this.broadcast({ ...this.getStatusInfo(), percent: 0 })
    }
  }

  private modelFilesState(): CacheState['state'] {
    const { state } = cacheState(getModelDir(this.kind), REQUIRED_MODEL_FILES[this.kind])
    return state === 'ready' && !onnxRuntimeBinaryService.isReady ? 'incomplete' : state
  }

  private async performDownload(signal: AbortSignal): Promise<void> {
    const inference = this.getInference()
    const files = REQUIRED_MODEL_FILES[this.kind]
    const runtime = onnxRuntimeBinaryService.isReady ? 0 : RUNTIME_WEIGHT
    const model = files.reduce((sum, { weight }) => sum + weight, 0)
    const report = (done: number) => this.report((done / (runtime + model)) * 100)
    report(0)
    if (runtime > 0) {
      const onProgress = (part: number) => report(part * runtime)
      await onnxRuntimeBinaryService.download(inference, { signal, onProgress })
    }
    await inference.send(
      {
        type: 'load',
        hub: await chooseModelHub(),
        files,
        folder: getModelDir(this.kind),
        staging: this.staging,
      },
      { signal, onProgress: (part) => report(runtime + part * model) },
    )
  }

  private report(percent: number): void {
    if (this.running) this.running.percent = percent
    this.broadcast({ status: 'downloading', percent })
  }

  private broadcast(info: LocalModelStatusInfo & { percent: number }): void {
    const event = { model: this.kind, ...info }
    application.getReady('IpcApiService')?.broadcast('local_model.download_progress', event)
  }

  /** The worker may be in the middle of it. */
  private async cleanUp(): Promise<void> {
    try {
      const inference = this.getInference()
      const leftovers = [this.staging, onnxRuntimeBinaryService.getStaging(inference)]
      await inference.terminateThen(() => Promise.all(leftovers.map(removeFolder)))
    } catch (error) {
      logger.warn(`local ${this.kind} model cleanup after error failed`, error)
    }
    await cleanupSharedRuntimeAfterInterruptedDownload(this.kind)
  }

  private get staging(): string {
    return `${getModelDir(this.kind)}.downloading`
  }

  private getInference(): InferenceServiceBase {
    return application.get(this.kind === 'embedding' ? 'EmbeddingInferenceService' : 'OcrInferenceService')
  }

  /** A knowledge base couldn't be searched any more without the model that made its vectors. */
  private acquireRemovalGuard(): (() => void) | undefined {
    if (this.kind === 'ocr') return () => {}
    return knowledgeBaseService.acquireEmbeddingModelRemovalGuard(LOCAL_EMBEDDING_UNIQUE_MODEL_ID)
  }
}

const removeFolder = (folder: string) => fs.rm(folder, { recursive: true, force: true, maxRetries: 3 })

export const localModelDownloads: Readonly<Record<LocalModelKind, LocalModelDownloadService>> = {
  embedding: new LocalModelDownloadService('embedding'),
  ocr: new LocalModelDownloadService('ocr'),
}

const siblingFor = (kind: LocalModelKind) => localModelDownloads[kind === 'ocr' ? 'embedding' : 'ocr']

const isNeededBySiblingOf = (kind: LocalModelKind): boolean =>
  ['ready', 'downloading'].includes(siblingFor(kind).getStatus())

export async function cleanupSharedRuntimeAfterInterruptedDownload(kind: LocalModelKind): Promise<void> {
  try {
    await onnxRuntimeBinaryService.removeIfUnused(isNeededBySiblingOf(kind))
  } catch (error) {
    const details = { error: getErrorMessage(error) }
    logger.warn('failed to clean up the shared onnxruntime binary after an interrupted download', details)
  }
}
