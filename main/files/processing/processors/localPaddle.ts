import { FILE_TYPE } from '@shared/data/file'

import { application } from '../../../core/application'
import type { CapabilityHandler } from '../types'

/** The person downloads its model in the settings. */
export const isLocalPaddleAvailable = (): boolean =>
  application.get('OcrInferenceService').getModelPaths() !== undefined

export const localPaddleImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, _config, signal) {
    signal?.throwIfAborted()
    if (file.type !== FILE_TYPE.IMAGE) throw new Error('Local PaddleOCR only supports image files')
    const inference = application.get('OcrInferenceService')
    const models = inference.getModelPaths()
    if (!models) throw new Error('Local PaddleOCR model is not downloaded')
    return {
      mode: 'background',
      async execute({ signal: runSignal }) {
        return { kind: 'text', text: await inference.recognize(models, file.path, runSignal) }
      },
    }
  },
}
