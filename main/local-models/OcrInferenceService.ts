import { Injectable } from '../core/lifecycle'
import { InferenceServiceBase } from './InferenceServiceBase'
import { localModelDownloads } from './LocalModelDownloadService'
import { getOcrModelPaths } from './localModels'
import type { OcrModelPaths } from './worker/orders'

/** Reads pictures on this computer. */
@Injectable('OcrInferenceService')
export class OcrInferenceService extends InferenceServiceBase {
  constructor() {
    super('ocr')
  }

  /** Where the model is, once it is on this computer. */
  getModelPaths(): OcrModelPaths | undefined {
    return localModelDownloads.ocr.getStatus() === 'ready' ? getOcrModelPaths() : undefined
  }

  async recognize(models: OcrModelPaths, image: string, signal?: AbortSignal): Promise<string> {
    return (await this.send({ type: 'ocr.recognize', models, image }, { signal })).text ?? ''
  }
}
