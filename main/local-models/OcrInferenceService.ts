import { Injectable } from '../core/lifecycle'
import { InferenceServiceBase } from './InferenceServiceBase'
import type { OcrModelPaths } from './worker/orders'

/** Reads pictures on this computer. */
@Injectable('OcrInferenceService')
export class OcrInferenceService extends InferenceServiceBase {
  constructor() {
    super('ocr')
  }

  async recognize(models: OcrModelPaths, image: string, signal?: AbortSignal): Promise<string> {
    return (await this.send({ type: 'ocr.recognize', models, image }, { signal })).text ?? ''
  }
}
