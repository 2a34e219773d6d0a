import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { createToolServer, defineTool, textResult } from '../../ai/tools/toolServer'
import { extractReadableMarkdown } from '../../web/readable/readablePages'
import { fetchRemoteText, MAX_REDIRECTS } from '../../web/remoteFetch'
import { USER_AGENT } from '../../web/requestHeaders'

const RequestPayloadSchema = z.object({
  url: z.string().describe('The address, with http or https'),
  headers: z.record(z.string(), z.string()).optional().describe('Headers to send along'),
})
type RequestPayload = z.output<typeof RequestPayloadSchema>

/** Each downloads an address and answers what it found, or why it found nothing. */
export class Fetcher {
  static html = (request: RequestPayload, signal?: AbortSignal) =>
    this.answer(request, signal, (text) => text)

  static json = (request: RequestPayload, signal?: AbortSignal) =>
    this.answer(request, signal, (text) => JSON.stringify(JSON.parse(text)))

  static txt = (request: RequestPayload, signal?: AbortSignal) =>
    this.answer(request, signal, (html) => convert(html, 'text', signal))

  static markdown = (request: RequestPayload, signal?: AbortSignal) =>
    this.answer(request, signal, (html) => convert(html, 'markdown', signal))

  private static async answer(
    request: RequestPayload,
    signal: AbortSignal | undefined,
    read: (text: string) => string | Promise<string>,
  ): Promise<CallToolResult> {
    try {
      return { ...textResult(await read(await this._fetchText(request, signal))), isError: false }
    } catch (error) {
      return textResult(getErrorMessage(error), true)
    }
  }

  private static async _fetchText({ url, headers }: RequestPayload, signal?: AbortSignal): Promise<string> {
    try {
      return await fetchRemoteText(url, {
        headers: buildHeaders(headers),
        signal,
        maxRedirects: MAX_REDIRECTS,
      })
    } catch (cause) {
      const reason = (cause instanceof Error && cause.message) || 'Unknown error'
      throw new Error(`Failed to fetch ${url}: ${reason}`, { cause })
    }
  }
}

async function convert(html: string, form: 'markdown' | 'text', signal?: AbortSignal): Promise<string> {
  return (await extractReadableMarkdown(html, { form, signal })).content
}

/** What the model asks for counts. */
function buildHeaders(given: Record<string, string> = {}): Headers {
  const headers = new Headers({ 'User-Agent': USER_AGENT })
  for (const [name, value] of Object.entries(given)) headers.set(name, value)
  return headers
}

const describe = (form: 'html' | 'json' | 'txt' | 'markdown', description: string) =>
  defineTool({
    name: `fetch_${form}`,
    description,
    input: RequestPayloadSchema,
    call: (request, { signal }) => Fetcher[form](request, signal),
  })

export const createFetchServer = (): Server =>
  createToolServer('fetch-server', [
    describe('html', 'Fetch a website and return its content as HTML'),
    describe('markdown', 'Fetch a website and return its content as Markdown'),
    describe(
      'txt',
      'Fetch a website and return its content as plain text, without markup, scripts and styles',
    ),
    describe('json', 'Fetch a JSON document from an address'),
  ])
