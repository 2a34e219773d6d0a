import { KnownError } from '@shared/errors/failureKinds'
import { delay } from '@shared/utils/delay'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { hasMatchingConfiguredOrigin, sanitizeRemoteUrl } from '../../../services/network/remoteAddress'
import { type FileInfo, fileNameOf } from '../fileInfo'
import { findApiKey, getCapability, getService, requireApiHost } from '../processorConfig'
import type { CapabilityHandler, PollResult, RemoteContext } from '../types'
import {
  ask,
  askJson,
  assertSize,
  MINERU_MAX_FILE_SIZE,
  OPEN_MINERU_MAX_FILE_SIZE,
  openFile,
  postJson,
  upload,
} from './http'

const answer = <Data extends z.ZodRawShape>(data: Data) =>
  z.object({ code: z.number(), msg: z.string().nullish(), data: z.object(data).nullish() })
const batchAnswer = answer({
  batch_id: z.string(),
  file_urls: z.array(z.string()),
  headers: z.array(z.record(z.string(), z.string())).nullish(),
})
const resultAnswer = answer({
  extract_result: z
    .array(
      z.object({
        state: z.string(),
        err_msg: z.string().nullish(),
        full_zip_url: z.string().nullish(),
        extract_progress: z
          .object({ extracted_pages: z.number().nullish(), total_pages: z.number().nullish() })
          .nullish(),
      }),
    )
    .nullish(),
})
type Extraction = NonNullable<NonNullable<z.infer<typeof resultAnswer>['data']>['extract_result']>[number]

export const mineruDocument: CapabilityHandler = {
  mode: 'remote-poll',
  prepare(file, config, signal, context) {
    signal?.throwIfAborted()
    const { apiHost, apiKey, modelId } = getService(config, 'document_to_markdown')
    const dataId = context?.dataId
    if (!dataId) throw new Error('mineru prepare: missing dataId')
    return {
      mode: 'remote-poll',
      service: { apiHost, apiKey },
      async startRemote(startSignal) {
        assertSize(file, MINERU_MAX_FILE_SIZE, 'Mineru')
        const what = 'Mineru batch upload URL request'
        const order = { files: [{ name: fileNameOf(file), data_id: dataId }], model_version: modelId }
        const request = postJson(order, headersOf(apiKey), startSignal)
        const found = await askJson(what, `${apiHost}/api/v4/file-urls/batch`, request, batchAnswer)
        const address = found.data?.file_urls[0]
        if (found.code !== 0 || !found.data || !address) throw new Error(found.msg || `${what} failed`)
        const headers = found.data.headers?.[0]
        await upload('Mineru file upload', file, { address, apiHost, headers, signal: startSignal })
        const remoteContext = { apiHost, apiKey }
        return { providerTaskId: found.data.batch_id, status: 'processing', progress: 0, remoteContext }
      },
      pollRemote: ({ providerTaskId, remoteContext }, pollSignal) =>
        poll(providerTaskId, remoteContext, pollSignal),
    }
  },
}

async function poll(
  batchId: string,
  { apiHost, apiKey }: RemoteContext,
  signal?: AbortSignal,
): Promise<PollResult> {
  const what = 'Mineru batch result request'
  const address = `${apiHost}/api/v4/extract-results/batch/${encodeURIComponent(batchId)}`
  const found = await askJson(what, address, { headers: headersOf(apiKey), signal }, resultAnswer)
  if (found.code !== 0) throw new Error(found.msg || `${what} failed`)
  const extraction = found.data?.extract_result?.[0]
  if (!extraction) return { status: 'processing', progress: 0 }
  const { state, err_msg: error, full_zip_url: downloadUrl } = extraction
  if (state === 'failed') return { status: 'failed', error: error || 'Mineru markdown conversion failed' }
  if (state !== 'done') return { status: 'processing', progress: progressOf(extraction) }
  if (!downloadUrl) throw new Error('Mineru task completed without full_zip_url')
  return { status: 'completed', output: { kind: 'remote-zip-url', downloadUrl, configuredApiHost: apiHost } }
}

function progressOf({ state, extract_progress: pages }: Extraction): number {
  if (state === 'converting') return 99
  if (!pages?.extracted_pages || !pages.total_pages) return 0
  return Math.min(99, Math.max(0, Math.round((pages.extracted_pages / pages.total_pages) * 100)))
}

const headersOf = (apiKey: string) => ({ Authorization: `Bearer ${apiKey}`, Accept: '*/*' })

// ---- the same program on a server of the person's own -------------------------------------------------------

const taskAnswer = z.object({
  task_id: z.string(),
  files: z.tuple([
    z.object({
      status: z.string(),
      /** Absent when the server has the file already. */
      upload: z.object({ url: z.string(), headers: z.record(z.string(), z.string()).nullish() }).nullish(),
      result_url: z.string().nullish(),
      error: z.object({ message: z.string().nullish() }).nullish(),
    }),
  ]),
})

const POLL_MS = 1000

interface Order {
  file: FileInfo
  apiHost: string
  apiKey: string | undefined
  signal: AbortSignal
  reportProgress(progress: number): void
}

export const openMineruDocument: CapabilityHandler = {
  mode: 'background',
  prepare(file, config, prepareSignal) {
    prepareSignal?.throwIfAborted()
    const apiHost = requireApiHost(config, getCapability(config, 'document_to_markdown').apiHost)
    const apiKey = findApiKey(config)
    return {
      mode: 'background',
      async execute({ signal, reportProgress }) {
        assertSize(file, OPEN_MINERU_MAX_FILE_SIZE, 'Open MinerU')
        reportProgress(10)
        const order = { file, apiHost, apiKey, signal, reportProgress }
        const response = await convertAsTask(order)
          .catch(whenMissing(() => convertAtOnce(order)))
          .catch(
            whenMissing((cause) => {
              const message = `There is no MinerU at ${apiHost}: neither /v1/tasks nor /file_parse is known there`
              throw new KnownError('unreachable', message, { cause })
            }),
          )
        reportProgress(80)
        return { kind: 'response-zip', response }
      },
    }
  },
}

const whenMissing =
  <Value>(next: (error: unknown) => Value) =>
  (error: unknown): Value => {
    if (!getErrorMessage(error).includes('failed: 404')) throw error
    return next(error)
  }

async function convertAsTask({ file, apiHost, apiKey, signal, reportProgress }: Order): Promise<Response> {
  /** The key is for the person's own server alone, also where that names another one. */
  const headersFor = (address: string): Record<string, string> =>
    apiKey && hasMatchingConfiguredOrigin(new URL(address), apiHost)
      ? { Authorization: `Bearer ${apiKey}` }
      : {}
  const headers = headersFor(apiHost)
  const name = fileNameOf(file).replace(/[/\\:]/g, '_')
  const begin = postJson({ files: [{ file_name: name, bytes: file.size }] }, headers, signal)
  let task = await askJson('Open MinerU request', `${apiHost}/v1/tasks`, begin, taskAnswer)
  const address = `${apiHost}/v1/tasks/${encodeURIComponent(task.task_id)}`
  try {
    const { upload: place } = task.files[0]
    if (place) {
      const target = new URL(place.url, address).href
      const sent = { ...place.headers, ...headersFor(target) }
      await upload('Open MinerU file upload', file, { address: target, apiHost, headers: sent, signal })
    }
    reportProgress(20)
    while (true) {
      task = await askJson('Open MinerU task request', address, { headers, signal }, taskAnswer)
      const { status, error, result_url: result } = task.files[0]
      if (status === 'failed' || status === 'canceled')
        throw new Error(error?.message || 'Open MinerU markdown conversion failed')
      if (result && status === 'completed') {
        const found = sanitizeRemoteUrl(new URL(result, address).href, apiHost)
        const request: RequestInit = { headers: headersFor(found), redirect: 'error', signal }
        return await ask('Open MinerU result download', found, request)
      }
      await delay(POLL_MS, signal)
    }
  } catch (error) {
    // It would work on for nobody.
    if (signal.aborted) await fetch(`${address}/cancel`, { method: 'POST', headers }).catch(() => {})
    throw error
  }
}

/** Versions before 4.0. */
async function convertAtOnce({ file, apiHost, apiKey, signal }: Order): Promise<Response> {
  const body = new FormData()
  body.set('return_md', 'true')
  body.set('response_format_zip', 'true')
  body.set('files', await openFile(file), fileNameOf(file))
  const headers: Record<string, string> = apiKey ? { Authorization: `Bearer ${apiKey}` } : {}
  return ask('Open MinerU request', `${apiHost}/file_parse`, { method: 'POST', headers, body, signal })
}
