/** What the process that runs the models is asked, and what it answers. */

export interface ModelFile {
  /** "owner/name" on the hub. */
  repo: string
  remoteFile: string
  /** Below the folder of the model. */
  fileName: string
  /** A smaller one isn't whole. */
  minBytes: number
  /** Its part of the way. */
  weight: number
  /** The characters that a model reads are taken out of its configuration, a line each. */
  isDictionary?: true
}

export interface OcrModelPaths {
  detection: string
  recognition: string
  dictionary: string
}

export type InferenceOrder =
  /** `folder` is there when everything has come and is what its publisher says; until then it lies in `staging`. */
  | { type: 'load'; hub: string; files: readonly ModelFile[]; folder: string; staging: string }
  | {
      type: 'loadRuntime'
      url: string
      sha256: string
      leaves: readonly string[]
      folder: string
      staging: string
    }
  | { type: 'embedding.embed'; modelDir: string; dtype: string; texts: readonly string[] }
  | { type: 'embedding.countTokens'; modelDir: string; dtype: string; texts: readonly string[] }
  | { type: 'ocr.recognize'; models: OcrModelPaths; image: string }

export type InferenceRequest = InferenceOrder & { id: string }

export interface InferenceResult {
  /** One after another, each `width` numbers long. */
  embeddings?: { numbers: Float32Array; width: number }
  text?: string
  tokenCounts?: number[]
}

export type InferenceReply =
  /** From 0 to 1. */
  | { type: 'progress'; id: string; progress: number }
  | ({ type: 'result'; id: string } & InferenceResult)
  | { type: 'error'; id: string; message: string }
