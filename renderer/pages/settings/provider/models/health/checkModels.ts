import type { Model } from '@shared/data/model'
import {
  isGenerateAudioModel,
  isGenerateImageModel,
  isGenerateVideoModel,
  isNonChatModel,
  isSpeechToTextModel,
  isTextToSpeechModel,
} from '@shared/data/model'
import { delay } from '@shared/utils/delay'
import { raceWithAbort } from '@shared/utils/raceWithAbort'

import {
  aiErrorDetail,
  type HealthCheckError,
  healthCheckErrorToDisplayString,
  serializeHealthCheckError,
} from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('ModelHealthCheck')

const HealthStatus = { SUCCESS: 'success', FAILED: 'failed' } as const

export type KeyResult = { key: string; checking: false } & (
  | { kind: 'ok'; status: 'success'; latency: number }
  | { kind: 'failed'; status: 'failed'; error: HealthCheckError; isBusy: boolean }
)

export type ModelResult = {
  model: Model
  keyResults: KeyResult[]
  checking: false
  latency?: number | undefined
} & (
  | { kind: 'ok'; status: 'success' }
  | { kind: 'failed'; status: 'failed'; error?: HealthCheckError | undefined }
)

interface ProbeOptions {
  /** Empty: the provider needs none. */
  apiKey: string
  timeout: number
  signal: AbortSignal
}

// ---- one probe ------------------------------------------------------------------------------------------

/** More at once would make services refuse good keys. */
const MAX_PROBES = 8
const BUSY_RETRIES = 3
const BUSY_PAUSE_MS = 1000

/** Sends the smallest possible question. Rejects when there is no answer, in time, or it was called off. */
export async function checkApi(
  modelId: Model['id'],
  { apiKey, timeout, signal }: ProbeOptions,
): Promise<{ latency: number }> {
  const probe = ipcApi.request('ai.provider.model.check', {
    uniqueModelId: modelId,
    timeout,
    ...(apiKey && { apiKey }),
  })
  // The answer of a question that nobody waits for any more is dropped.
  probe.catch(() => undefined)
  return raceWithAbort(probe, signal)
}

const isBusyAnswer = (error: unknown) => aiErrorDetail(error)?.['statusCode'] === 429

/** "Too many requests" says nothing against the key, so the question is asked again. */
async function checkPatiently(modelId: Model['id'], options: ProbeOptions): Promise<{ latency: number }> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await checkApi(modelId, options)
    } catch (error) {
      if (!isBusyAnswer(error) || attempt > BUSY_RETRIES) throw error
      await delay(BUSY_PAUSE_MS * attempt, options.signal)
    }
  }
}

/** Lets so many run at a time; the others wait in line. */
function createGate(most: number) {
  let running = 0
  const waiting: (() => void)[] = []
  return async function pass<Result>(run: () => Promise<Result>): Promise<Result> {
    if (running >= most) await new Promise<void>((resolve) => waiting.push(resolve))
    else running += 1
    try {
      return await run()
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running -= 1
    }
  }
}
type Gate = ReturnType<typeof createGate>

// ---- models ---------------------------------------------------------------------------------------------

/** One result a key, in their order. A key that fails ends nothing. */
async function checkModelWithMultipleKeys(
  model: Model,
  apiKeys: readonly string[],
  timeout: number,
  signal: AbortSignal,
  gate: Gate = createGate(MAX_PROBES),
): Promise<KeyResult[]> {
  return Promise.all(
    apiKeys.map((apiKey) =>
      gate(async (): Promise<KeyResult> => {
        signal.throwIfAborted()
        try {
          const { latency } = await checkPatiently(model.id, { apiKey, timeout, signal })
          return { kind: 'ok', key: apiKey, status: HealthStatus.SUCCESS, checking: false, latency }
        } catch (error) {
          return {
            kind: 'failed',
            key: apiKey,
            status: HealthStatus.FAILED,
            checking: false,
            error: serializeHealthCheckError(error),
            isBusy: isBusyAnswer(error),
          }
        }
      }),
    ),
  )
}

/** A model is well when every key opens it; its time is that of the fastest one. */
function aggregateApiKeyResults(results: readonly KeyResult[]): {
  status: KeyResult['status']
  error?: HealthCheckError
  latency?: number
} {
  const times = results.flatMap((result) => (result.kind === 'ok' ? result.latency : []))
  const latency = times.length ? { latency: Math.min(...times) } : {}
  const failures = results.filter((result) => result.kind === 'failed')
  if (failures.length === 0) return { status: HealthStatus.SUCCESS, ...latency }
  const texts = new Set(failures.map(({ error }) => healthCheckErrorToDisplayString(error)).filter(Boolean))
  return {
    status: HealthStatus.FAILED,
    ...(texts.size && { error: { name: 'HealthCheckError', message: [...texts].join('; '), stack: null } }),
    ...latency,
  }
}

export interface HealthCheckOptions {
  models: readonly Model[]
  /** One empty key for a provider that needs none. */
  apiKeys: readonly string[]
  /** All models together, or one after the other. */
  isConcurrent: boolean
  /** How many questions may be on their way together. */
  mostProbes?: number
  timeout: number
  signal: AbortSignal
}

export async function checkModelsHealth(
  { models, apiKeys, isConcurrent, mostProbes = MAX_PROBES, timeout, signal }: HealthCheckOptions,
  onModelChecked?: (result: ModelResult, index: number) => void,
): Promise<ModelResult[]> {
  const gate = createGate(mostProbes)
  const results: ModelResult[] = []
  const check = async (model: Model, index: number, place: number) => {
    signal.throwIfAborted()
    const keyResults = await checkModelWithMultipleKeys(model, apiKeys, timeout, signal, gate)
    signal.throwIfAborted()
    const { status, error, latency } = aggregateApiKeyResults(keyResults)
    const common = { model, keyResults, checking: false, latency } as const
    const result: ModelResult =
      status === 'success' ? { kind: 'ok', status, ...common } : { kind: 'failed', status, error, ...common }
    results[place] = result
    onModelChecked?.(result, index)
  }
  try {
    if (isConcurrent) await Promise.all(models.map((model, index) => check(model, index, index)))
    else
      for (const [index, model] of models.entries())
        if (model as Model | undefined) await check(model, index, results.length)
    return results
  } catch (error) {
    if (!signal.aborted)
      logger.error('[ProviderSettings checkModelsHealth] Model health check failed:', error)
    throw error
  }
}

// ---- models that are left out ---------------------------------------------------------------------------

type HealthCheckSkipReason =
  | { kind: 'generation_cost'; output: 'image' | 'video' | 'audio' }
  | { kind: 'unsupported_probe' }

/** What a probe would make the model produce, and the user pay for. */
function getModelHealthCheckGenerationOutput(model: Model): 'image' | 'video' | 'audio' | undefined {
  if (!isNonChatModel(model) || isTextToSpeechModel(model)) return undefined
  if (isGenerateImageModel(model)) return 'image'
  if (isGenerateVideoModel(model)) return 'video'
  return isGenerateAudioModel(model) ? 'audio' : undefined
}

export function getModelHealthCheckSkipReason(model: Model): HealthCheckSkipReason | null {
  const output = getModelHealthCheckGenerationOutput(model)
  if (output) return { kind: 'generation_cost', output }
  return isTextToSpeechModel(model) || isSpeechToTextModel(model) ? { kind: 'unsupported_probe' } : null
}
