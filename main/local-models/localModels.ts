import { existsSync, statSync } from 'node:fs'
import path from 'node:path'

import type { LocalModelKind } from '@shared/data/localModel'

import { application } from '../core/application'
import type { ModelFile } from './worker/orders'

/** What is downloaded for each kind. The weights are sizes in megabytes and tell how far a download is. */
export const LOCAL_MODELS = {
  embedding: {
    repo: 'onnx-community/Qwen3-Embedding-0.6B-ONNX',
    dtype: 'q8',
    readyFile: 'model_quantized.onnx',
  },
  ocr: {
    weights: [
      {
        repo: 'PaddlePaddle/PP-OCRv6_medium_det_onnx',
        remoteFile: 'inference.onnx',
        fileName: 'PP-OCRv6_medium_det.onnx',
        minBytes: 1_000_000,
        weight: 59,
      },
      {
        repo: 'PaddlePaddle/PP-OCRv6_medium_rec_onnx',
        remoteFile: 'inference.onnx',
        fileName: 'PP-OCRv6_medium_rec.onnx',
        minBytes: 1_000_000,
        weight: 73,
      },
    ],
    dictionary: {
      repo: 'PaddlePaddle/PP-OCRv6_medium_rec_onnx',
      sourceFile: 'inference.yml',
      fileName: 'ppocrv6_dict.txt',
      minBytes: 10_000,
    },
  },
} as const

const { embedding, ocr } = LOCAL_MODELS

const embeddingFile = (fileName: string, weight = 0): ModelFile => ({
  repo: embedding.repo,
  remoteFile: fileName,
  fileName,
  minBytes: 1,
  weight,
})

export const REQUIRED_MODEL_FILES: Readonly<Record<LocalModelKind, readonly ModelFile[]>> = {
  embedding: [
    embeddingFile('config.json'),
    embeddingFile('tokenizer_config.json'),
    embeddingFile('tokenizer.json', 11),
    embeddingFile(`onnx/${embedding.readyFile}`, 614),
  ],
  ocr: [
    ...ocr.weights,
    { ...ocr.dictionary, remoteFile: ocr.dictionary.sourceFile, weight: 0, isDictionary: true },
  ],
}

export const getModelDir = (kind: LocalModelKind): string =>
  kind === 'embedding'
    ? path.join(application.getPath('feature.embedding.models'), embedding.repo)
    : path.join(application.getPath('feature.ocr.models'), 'PP-OCRv6_medium')

export const getOcrModelPaths = () => {
  const [detection, recognition] = ocr.weights.map(({ fileName }) => path.join(getModelDir('ocr'), fileName))
  return {
    detection: detection!,
    recognition: recognition!,
    dictionary: path.join(getModelDir('ocr'), ocr.dictionary.fileName),
  }
}

export interface CacheState {
  state: 'absent' | 'ready' | 'incomplete'
  missingFiles: string[]
}

/** What a folder holds of the model that belongs there. */
export function cacheState(modelDir: string, files: readonly ModelFile[]): CacheState {
  if (!existsSync(modelDir)) return { state: 'absent', missingFiles: [] }
  const missingFiles = files
    .filter(({ fileName, minBytes }) => {
      const found = statSync(path.join(modelDir, fileName), { throwIfNoEntry: false })
      return !found || found.size < minBytes
    })
    .map(({ fileName }) => path.join(modelDir, fileName))
  return { state: missingFiles.length > 0 ? 'incomplete' : 'ready', missingFiles }
}
