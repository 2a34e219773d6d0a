import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { fileNameOf } from '../fileInfo'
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

const OTHER_VERSION =
  'This server has no /file_parse. MinerU dropped it in version 4.1: install an earlier one, or check the address.'

/** The same program on a server of the person's own. */
export const openMineruDocument: CapabilityHandler = {
  mode: 'background',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    const apiHost = requireApiHost(config, getCapability(config, 'document_to_markdown').apiHost)
    const apiKey = findApiKey(config)
    return {
      mode: 'background',
      async execute({ signal: runSignal, reportProgress }) {
        assertSize(file, OPEN_MINERU_MAX_FILE_SIZE, 'Open MinerU')
        reportProgress(10)
        const body = new FormData()
        body.set('return_md', 'true')
        body.set('response_format_zip', 'true')
        body.set('files', await openFile(file), fileNameOf(file))
        const response = await ask('Open MinerU request', `${apiHost}/file_parse`, {
          method: 'POST',
          headers: apiKey ? { Authorization: `Bearer ${apiKey}` } : {},
          body,
          signal: runSignal,
        }).catch((error: unknown) => {
          if (!getErrorMessage(error).includes('failed: 404')) throw error
          throw new Error(OTHER_VERSION, { cause: error })
        })
        reportProgress(80)
        return { kind: 'response-zip', response }
      },
    }
  },
}
