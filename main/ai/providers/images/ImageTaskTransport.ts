import type { ImageModelV4, ImageModelV4File } from '@ai-sdk/provider'

/**
 * Services that make pictures as a task: it is submitted, asked for now and again, and may be cancelled. Some have the
 * pictures ready with their first answer.
 */
export interface ImageTaskTransport {
  submit(input: ImageSubmitInput): Promise<ImageSubmitResult>
  /** Resolves when the task is done. */
  poll?(taskId: string, options: ImagePollOptions): Promise<string[]>
  cancel?(taskId: string): Promise<void>
}

export interface ImageSubmitInput {
  /** As the service knows the model. */
  modelId: string
  prompt?: string
  n?: number
  /** "1024x768" */
  size?: string
  seed?: number
  files?: readonly ImageModelV4File[]
  mask?: ImageModelV4File
  modelDescriptor?: ImageModelDescriptor
  /** The other parameters, by their names in the catalogue. */
  providerParams: Record<string, unknown>
  signal?: AbortSignal
}

/** What the registry knows of a model that has an address of its own. */
export interface ImageModelDescriptor {
  id: string
  endpoint: string
  /** It answers with the pictures at once. */
  isSync?: boolean
  mode: string
}

/** Pictures are addresses, data URLs or Base64, as the service gives them. */
export interface ImageSubmitResult {
  imageUrls?: string[]
  taskId?: string
}

export interface ImagePollOptions {
  signal?: AbortSignal
  onProgress?(percent: number): void
  modelDescriptor?: ImageModelDescriptor
}

/** The same service as a model of the SDK. */
export const createImageGenerationModel = (
  modelId: string,
  { provider, transport }: { provider: string; transport: ImageTaskTransport },
): ImageModelV4 => ({
  specificationVersion: 'v4',
  provider,
  modelId,
  maxImagesPerCall: 1,
  async doGenerate({ prompt, n, size, seed, files, mask, providerOptions, abortSignal: signal }) {
    if (signal?.aborted) throw generationAborted()
    const { onProgress, ...providerParams }: Record<string, unknown> = providerOptions[provider] ?? {}
    const input = { modelId, prompt, n, size, seed, files, mask, providerParams, signal }
    const { imageUrls, taskId } = await transport.submit(input)
    const images = imageUrls ?? (taskId === undefined ? [] : await poll(taskId))
    return { images, warnings: [], response: { timestamp: new Date(), modelId, headers: {} } }

    async function poll(id: string): Promise<string[]> {
      if (!transport.poll) throw new Error(`${provider} returned a task id but does not implement polling`)
      const onPercent =
        typeof onProgress === 'function' ? (onProgress as (percent: number) => void) : undefined
      return pollCancellably(transport, id, { signal, onProgress: onPercent })
    }
  },
})

/** When the signal aborts, the service is told once that nobody waits any more; whether it listens is its affair. */
export async function pollCancellably(
  transport: ImageTaskTransport,
  taskId: string,
  options: ImagePollOptions,
  isCancelled = (): boolean => true,
): Promise<string[]> {
  const { signal } = options
  const cancel = () => {
    if (isCancelled()) transport.cancel?.(taskId).catch(() => {})
  }
  if (signal?.aborted) {
    cancel()
    throw generationAborted()
  }
  signal?.addEventListener('abort', cancel, { once: true })
  try {
    return await transport.poll!(taskId, options)
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}

export const generationAborted = (): Error => new DOMException('Image generation aborted', 'AbortError')
export const pollingAborted = (): Error => new DOMException('Task polling aborted', 'AbortError')

export function waitWithSignal(milliseconds: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(pollingAborted())
    const onAbort = () => {
      clearTimeout(timer)
      reject(pollingAborted())
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', onAbort)
      resolve()
    }, milliseconds)
    signal?.addEventListener('abort', onAbort, { once: true })
  })
}
