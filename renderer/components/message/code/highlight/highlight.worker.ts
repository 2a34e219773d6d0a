import { getErrorMessage } from '@shared/utils/errorMessage'

import { TokenizerPool } from './TokenizerPool'
import type { HighlightChunkResult, WorkerAnswer, WorkerRequest } from './types'

let pool: TokenizerPool | undefined

addEventListener('message', ({ data }: MessageEvent<WorkerRequest>) => {
  let answer: WorkerAnswer
  try {
    answer = { id: data.id, type: 'result', result: handle(data) }
  } catch (error) {
    answer = { id: data.id, type: 'error', error: getErrorMessage(error) }
  }
  postMessage(answer)
})

function handle(request: WorkerRequest): HighlightChunkResult | undefined {
  if (request.type === 'init') pool = new TokenizerPool()
  if (!pool) throw new Error('Highlighter not initialized')
  if (request.type === 'load') pool.load(request.languages, request.themes)
  if (request.type === 'cleanup') pool.cleanup(request.callerId)
  return request.type === 'highlight' ? pool.highlight(request) : undefined
}
