import { z } from 'zod'

import { parseJSON } from '@shared/utils/parseJson'

import { PROGRAM_NAME, PROGRAM_VERSION } from '../../core/program'
import { SERVICE_REQUEST_HEADERS } from '../requestHeaders'
import { resolveProviderApiHost } from './askService'
import type { FoundPage, Lookup } from './types'

const TOOL = 'web_search_exa'
const FAILURE = 'Exa MCP search failed'

/** Exa's search as a tool of its MCP server, which also serves those who have no key. */
export const searchExaMcp: Lookup = async (call) => {
  const key = call.takeKey(false)
  const [{ Client }, { StreamableHTTPClientTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/streamableHttp.js'),
  ])
  const headers = { ...SERVICE_REQUEST_HEADERS, ...(key && { 'x-api-key': key }) }
  const transport = new StreamableHTTPClientTransport(new URL(resolveProviderApiHost(call)), {
    requestInit: { headers },
  })
  const client = new Client({ name: PROGRAM_NAME, version: PROGRAM_VERSION })
  const options = { signal: call.signal }
  try {
    await client.connect(transport, options)
    const asked = { name: TOOL, arguments: { query: call.input, numResults: call.config.maxResults } }
    const answer = answerSchema.parse(await client.callTool(asked, undefined, options))
    const text = answer.content.map((part) => part.text ?? '').join('\n')
    if (answer.isError) throw new Error(text)
    return readResults(text).slice(0, call.config.maxResults)
  } catch (error) {
    call.signal?.throwIfAborted()
    throw new Error(`${FAILURE}: ${(error as Error).message}`, { cause: error })
  } finally {
    await client.close()
  }
}

const answerSchema = z.object({
  isError: z.boolean().optional(),
  content: z.array(z.object({ text: z.string().optional() })),
})

const jsonSchema = z.object({
  results: z.array(
    z.object({ title: z.string().nullish(), url: z.string().nullish(), text: z.string().nullish() }),
  ),
})

/** JSON, or a text in which each result begins with its title. */
function readResults(text: string): FoundPage[] {
  const json = jsonSchema.safeParse(parseJSON(text))
  if (json.success) {
    return json.data.results.map((found) => ({
      title: found.title ?? '',
      content: found.text ?? '',
      url: found.url ?? '',
    }))
  }
  return text
    .split(/^(?=Title: )/m)
    .filter((block) => block.startsWith('Title: '))
    .map((block) => {
      const [, title = ''] = /^Title: (.*)$/m.exec(block) ?? []
      const [, url = ''] = /^URL: (.*)$/m.exec(block) ?? []
      const [, content = ''] = /^(?:Text|Highlights|Content):\s*(.*)$/ms.exec(block) ?? []
      return { title: title.trim(), url: url.trim(), content: content.replace(/\n-{3,}\s*$/, '').trim() }
    })
}
