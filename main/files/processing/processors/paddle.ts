import { PADDLE_OCR_MODELS } from '@shared/data/fileProcessing'
import { FILE_TYPE } from '@shared/data/file'
import type { FileProcessorFeature } from '@shared/data/preference'
import { delay } from '@shared/utils/delay'
import { z } from 'zod'

import { sanitizeRemoteUrl } from '../../../services/network/remoteAddress'
import { type FileInfo, fileNameOf } from '../fileInfo'
import { getService } from '../processorConfig'
import type { CapabilityHandler, PollResult } from '../types'
import { ask, askJson, assertSize, openFile, PADDLE_MAX_FILE_SIZE } from './http'

const PADDLE_CLIENT_PLATFORM = 'vorelith'
const POLL_INTERVAL_MS = 2000

const submitAnswer = z.object({ data: z.object({ jobId: z.string() }) })
const statusAnswer = z.object({
  data: z.object({
    state: z.string(),
    errorMsg: z.string().nullish(),
    extractProgress: z
      .object({ totalPages: z.number().nullish(), extractedPages: z.number().nullish() })
      .nullish(),
    resultUrl: z.object({ jsonUrl: z.string() }).nullish(),
  }),
})
type Status = z.infer<typeof statusAnswer>['data']

/** The result has a line for each part of the document. */
const resultLine = z.object({
  result: z.object({
    layoutParsingResults: z.array(z.object({ markdown: z.object({ text: z.string() }) })).nullish(),
    ocrResults: z.array(z.object({ prunedResult: z.looseObject({ rec_texts: z.unknown() }) })).nullish(),
  }),
})

export const paddleDocument: CapabilityHandler = {
  mode: 'remote-poll',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    const { apiHost, apiKey, modelId } = getService(config, 'document_to_markdown')
    return {
      mode: 'remote-poll',
      service: { apiHost, apiKey },
      async startRemote(startSignal) {
        assertSize(file, PADDLE_MAX_FILE_SIZE, 'PaddleOCR')
        const client = connect(apiHost, apiKey, 'document_to_markdown', modelId)
        const providerTaskId = await client.submit(file, startSignal)
        return { providerTaskId, status: 'pending', progress: 0, remoteContext: { apiHost, apiKey } }
      },
      async pollRemote({ providerTaskId, remoteContext }, pollSignal): Promise<PollResult> {
        const client = connect(remoteContext.apiHost, remoteContext.apiKey, 'document_to_markdown', modelId)
        const status = await client.getStatus(providerTaskId, pollSignal)
        if (status.state === 'failed') {
          return { status: 'failed', error: status.errorMsg || 'PaddleOCR markdown conversion failed' }
        }
        if (status.state !== 'done') {
          return {
            status: status.state === 'pending' ? 'pending' : 'processing',
            progress: progressOf(status),
          }
        }
        const lines = await client.getResult(status, pollSignal)
        const pages = lines.flatMap(({ result }) => result.layoutParsingResults ?? [])
        const markdownContent = pages
          .map(({ markdown }) => markdown.text)
          .join('\n\n')
          .trim()
        if (markdownContent) return { status: 'completed', output: { kind: 'markdown', markdownContent } }
        const error = `PaddleOCR task ${providerTaskId} completed but returned empty markdown content`
        return { status: 'failed', error }
      },
    }
  },
}

export const paddleImage: CapabilityHandler = {
  mode: 'background',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    if (file.type !== FILE_TYPE.IMAGE) throw new Error('PaddleOCR text extraction only supports image files')
    assertSize(file, PADDLE_MAX_FILE_SIZE, 'PaddleOCR')
    const { apiHost, apiKey, modelId } = getService(config, 'image_to_text')
    const client = connect(apiHost, apiKey, 'image_to_text', modelId)
    return {
      mode: 'background',
      async execute({ signal: runSignal, reportProgress }) {
        const jobId = await client.submit(file, runSignal)
        let status = await client.getStatus(jobId, runSignal)
        for (; status.state === 'pending' || status.state === 'running';) {
          reportProgress(progressOf(status))
          await delay(POLL_INTERVAL_MS, runSignal)
          status = await client.getStatus(jobId, runSignal)
        }
        if (status.state !== 'done') throw new Error(status.errorMsg || 'PaddleOCR image OCR failed')
        const pages = (await client.getResult(status, runSignal)).flatMap(
          ({ result }) => result.ocrResults ?? [],
        )
        const text = pages
          .flatMap(({ prunedResult: { rec_texts: texts } }) =>
            Array.isArray(texts) ? (texts as unknown[]) : [],
          )
          .filter((line) => typeof line === 'string')
          .join('\n')
          .trim()
        if (!text) throw new Error('PaddleOCR image OCR returned empty text content')
        return { kind: 'text', text }
      },
    }
  },
}

function progressOf({ extractProgress: pages }: Status): number {
  if (!pages?.totalPages || !pages.extractedPages) return 0
  return Math.min(99, Math.round((pages.extractedPages / pages.totalPages) * 100))
}

function connect(apiHost: string, apiKey: string, feature: FileProcessorFeature, modelId?: string) {
  const headers = { Authorization: `bearer ${apiKey}`, 'Client-Platform': PADDLE_CLIENT_PLATFORM }
  const jobs = sanitizeRemoteUrl(`${apiHost}/api/v2/ocr/jobs`, apiHost)
  return {
    async submit(file: FileInfo, signal?: AbortSignal): Promise<string> {
      const body = new FormData()
      body.set('model', modelId ?? PADDLE_OCR_MODELS[feature][0])
      body.set('file', await openFile(file), fileNameOf(file))
      const request: RequestInit = { method: 'POST', headers, body, redirect: 'error', signal }
      return (await askJson('PaddleOCR job request', jobs, request, submitAnswer)).data.jobId
    },
    async getStatus(jobId: string, signal?: AbortSignal): Promise<Status> {
      const request: RequestInit = { headers, redirect: 'error', signal }
      const address = `${jobs}/${encodeURIComponent(jobId)}`
      return (await askJson('PaddleOCR status request', address, request, statusAnswer)).data
    },
    /** From wherever the service keeps it, which need not know the key. */
    async getResult({ resultUrl }: Status, signal?: AbortSignal) {
      if (!resultUrl) throw new Error('PaddleOCR task completed without a result')
      const address = sanitizeRemoteUrl(resultUrl.jsonUrl, apiHost)
      const text = await (
        await ask('PaddleOCR result request', address, { redirect: 'error', signal })
      ).text()
      return text
        .split('\n')
        .filter((line) => line.trim())
        .map((line) => resultLine.parse(JSON.parse(line)))
    },
  }
}
