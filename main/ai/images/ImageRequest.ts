import type { CleanupPolicy, FileEntry } from '@shared/data/file'

import type { AiRequest } from '../requests/AiRequest'
import type { ParamValues } from './paramValues'

export interface ImageRequest extends Pick<AiRequest, 'assistantId' | 'uniqueModelId' | 'requestOptions'> {
  prompt: string
  /** "generate" (when absent), "edit", or a mode of a single service. */
  mode?: string
  /** Data URLs, like the mask. */
  inputImages?: string[]
  mask?: string
  /** By the names of the image parameter catalogue. */
  paramValues?: ParamValues
  /** Of the pictures made. */
  cleanupPolicy: CleanupPolicy
}

export interface ImageResult {
  files: FileEntry[]
}
