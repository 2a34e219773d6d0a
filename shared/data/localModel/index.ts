import { LOCAL_EMBEDDING_PROVIDER_ID } from '../provider/systemProviders'

/** Models that run on this computer, without any service. */
export const LOCAL_MODEL_KINDS = ['embedding', 'ocr'] as const
export type LocalModelKind = (typeof LOCAL_MODEL_KINDS)[number]
const MB = 1024 ** 2

/** Size of the download in bytes. */
export const LOCAL_MODEL_SIZES: Readonly<Record<LocalModelKind, number>> = {
  embedding: 710 * MB,
  ocr: 220 * MB,
}

export type LocalModelStatus = 'unsupported' | 'not_downloaded' | 'downloading' | 'ready' | 'error'
type LocalModelErrorCode = 'download_failed' | 'incomplete_cache'

export interface LocalModelStatusInfo {
  status: LocalModelStatus
  /** Progress of a running download. */
  percent?: number
  errorCode?: LocalModelErrorCode
}

export const LOCAL_EMBEDDING_MODEL_ID = 'qwen3-embedding-0.6b'
export const LOCAL_EMBEDDING_UNIQUE_MODEL_ID = `${LOCAL_EMBEDDING_PROVIDER_ID}::${LOCAL_EMBEDDING_MODEL_ID}`
export const LOCAL_EMBEDDING_DIMENSIONS = 1024
/** Longest input in tokens. The model accepts more, but its memory use grows with the square of the length. */
export const LOCAL_EMBEDDING_MAX_INPUT_TOKENS = 2048
