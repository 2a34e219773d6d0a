import { z } from 'zod'

import { getService } from '../processorConfig'
import type { CapabilityHandler, PollResult, RemoteContext } from '../types'
import { askJson, assertSize, DOC2X_MAX_FILE_SIZE, postJson, upload } from './http'

const answer = <Data extends z.ZodRawShape>(data: Data) =>
  z.object({
    code: z.string(),
    msg: z.string().nullish(),
    message: z.string().nullish(),
    data: z.object(data).nullish(),
  })
const preuploadAnswer = answer({ uid: z.string(), url: z.string() })
const progressAnswer = answer({
  status: z.string().nullish(),
  progress: z.number().nullish(),
  detail: z.string().nullish(),
  url: z.string().nullish(),
})
type ProgressAnswer = z.infer<typeof progressAnswer>

/** Reads the document first, and writes it as Markdown when asked to. */
export const doc2xDocument: CapabilityHandler = {
  mode: 'remote-poll',
  prepare(file, config, signal) {
    signal?.throwIfAborted()
    const { apiHost, apiKey, modelId } = getService(config, 'document_to_markdown')
    return {
      mode: 'remote-poll',
      service: { apiHost, apiKey, stage: 'parsing' },
      async startRemote(startSignal) {
        assertSize(file, DOC2X_MAX_FILE_SIZE, 'Doc2x')
        const what = 'Doc2x preupload request'
        const body = modelId ? { model: modelId } : {}
        const address = `${apiHost}/api/v2/parse/preupload`
        const found = await askJson(
          what,
          address,
          postJson(body, headersOf(apiKey), startSignal),
          preuploadAnswer,
        )
        if (found.code !== 'success' || !found.data) {
          throw new Error(found.msg || found.message || `${what} failed: ${found.code}`)
        }
        const { uid, url } = found.data
        await upload('Doc2x file upload', file, { address: url, apiHost, signal: startSignal })
        const remoteContext = { apiHost, apiKey, stage: 'parsing' }
        return { providerTaskId: uid, status: 'processing', progress: 0, remoteContext }
      },
      pollRemote: ({ providerTaskId, remoteContext }, pollSignal) =>
        remoteContext.stage === 'exporting'
          ? pollExport(providerTaskId, remoteContext, pollSignal)
          : pollParsing(providerTaskId, remoteContext, pollSignal),
    }
  },
}

async function pollParsing(uid: string, context: RemoteContext, signal?: AbortSignal): Promise<PollResult> {
  const { apiHost, apiKey } = context
  const headers = headersOf(apiKey)
  const address = `${apiHost}/api/v2/parse/status?uid=${encodeURIComponent(uid)}`
  const found = await askJson('Doc2x parse status request', address, { headers, signal }, progressAnswer)
  if (found.code !== 'success') return refused(found)
  if (!found.data) throw new Error(`Doc2x parse status response is missing data for uid ${uid}`)
  const { status, detail, progress } = found.data
  if (status === 'failed') return { status: 'failed', error: detail || 'Doc2x markdown conversion failed' }
  if (status !== 'success') return { status: 'processing', progress: Math.min(98, progress ?? 0) }

  const order = { uid, to: 'md', formula_mode: 'normal', formula_level: 0 }
  const triggered = await askJson(
    'Doc2x export trigger request',
    `${apiHost}/api/v2/convert/parse`,
    postJson(order, headers, signal),
    progressAnswer,
  )
  if (triggered.code !== 'success') return refused(triggered)
  if (triggered.data?.status === 'failed') return EXPORT_FAILED
  return { status: 'processing', progress: 99, remoteContext: { ...context, stage: 'exporting' } }
}

async function pollExport(
  uid: string,
  { apiHost, apiKey }: RemoteContext,
  signal?: AbortSignal,
): Promise<PollResult> {
  const address = `${apiHost}/api/v2/convert/parse/result?uid=${encodeURIComponent(uid)}`
  const request = { headers: headersOf(apiKey), signal }
  const found = await askJson('Doc2x export result request', address, request, progressAnswer)
  if (found.code !== 'success') return refused(found)
  if (!found.data) throw new Error(`Doc2x export result response is missing data for uid ${uid}`)
  const { status, url } = found.data
  if (status === 'failed') return EXPORT_FAILED
  if (status !== 'success' || !url) return { status: 'processing', progress: 99 }
  return {
    status: 'completed',
    output: { kind: 'remote-zip-url', downloadUrl: url, configuredApiHost: apiHost },
  }
}

const EXPORT_FAILED = { status: 'failed', error: 'Doc2x markdown export failed' } as const

const refused = ({ code, msg, message }: ProgressAnswer): PollResult => ({
  status: 'failed',
  error: msg || message || code,
})

const headersOf = (apiKey: string) => ({ Authorization: `Bearer ${apiKey}`, Accept: 'application/json' })
