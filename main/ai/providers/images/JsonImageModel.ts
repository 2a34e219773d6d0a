import { APICallError, type ImageModelV4, type ImageModelV4CallOptions } from '@ai-sdk/provider'
import { combineHeaders, extractResponseHeaders, type FetchFunction } from '@ai-sdk/provider-utils'

import { readErrorMessage } from './requests'

/** Where a service is and who asks it. */
export interface ImageModelConfig {
  /** The model's label: "minimax.image". */
  provider: string
  url(request: { path: string; modelId: string }): string
  headers(): Record<string, string | undefined>
  fetch?: FetchFunction
}

/** What one service wants to hear and how it answers. */
export interface ImageDialect {
  maxImagesPerCall?: number
  path(modelId: string, options: ImageModelV4CallOptions): string
  /** A record is sent as JSON. */
  build(modelId: string, options: ImageModelV4CallOptions): Record<string, unknown> | Promise<FormData>
  /** The pictures in whatever form they come. */
  read(answer: unknown): string[]
  /** What went wrong although the service answers "200". */
  findFailure?(answer: unknown): string | undefined
}

/** An image model that answers at once. */
export const createJsonImageModel = (
  modelId: string,
  config: ImageModelConfig,
  { maxImagesPerCall = 1, path, build, read, findFailure }: ImageDialect,
): ImageModelV4 => ({
  specificationVersion: 'v4',
  provider: config.provider,
  modelId,
  maxImagesPerCall,
  async doGenerate(options) {
    const url = config.url({ path: path(modelId, options), modelId })
    const body = await build(modelId, options)
    const isForm = body instanceof FormData
    const requestBodyValues = isForm ? {} : body
    const ask = config.fetch ?? fetch
    const headers = combineHeaders(config.headers(), options.headers, {
      'Content-Type': isForm ? undefined : 'application/json',
    })
    const response = await ask(url, {
      method: 'POST',
      headers: Object.fromEntries(
        Object.entries(headers).filter((entry): entry is [string, string] => entry[1] !== undefined),
      ),
      body: isForm ? body : JSON.stringify(body),
      signal: options.abortSignal,
    })
    const responseHeaders = extractResponseHeaders(response)
    const responseBody = await response.clone().text()
    const fail = (message: string, cause?: unknown) =>
      new APICallError({
        message,
        url,
        requestBodyValues,
        statusCode: response.status,
        responseHeaders,
        responseBody,
        cause,
      })
    if (!response.ok) throw fail(await readErrorMessage(response, response.statusText))
    let answer: unknown
    try {
      answer = JSON.parse(responseBody)
    } catch (error) {
      throw fail(`Invalid JSON response from ${config.provider.split('.')[0]}`, error)
    }
    const failure = findFailure?.(answer)
    if (failure !== undefined) throw fail(failure)
    return {
      images: read(answer),
      warnings: [],
      response: { timestamp: new Date(), modelId, headers: responseHeaders },
    }
  },
})
