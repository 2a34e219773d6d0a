import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { z } from 'zod'

import { createToolServer, defineTool } from '../../ai/tools/toolServer'

const API_HOST = 'https://api.dify.ai/v1'
const MAX_BASES = 100

const BasesAnswer = z.object({
  data: z.array(z.object({ id: z.string(), name: z.string(), description: z.string().nullish() })),
})
const RetrievedAnswer = z.object({
  records: z.array(
    z.object({
      score: z.number().nullish(),
      segment: z.object({ content: z.string(), document: z.object({ name: z.string() }).nullish() }),
    }),
  ),
})

/** Searches the knowledge bases that the person keeps at Dify. Who runs the service names its address as the argument. */
export class DifyKnowledgeServer {
  readonly server: Server

  constructor(
    private readonly difyKey: string | undefined,
    private readonly args: readonly string[] = [],
  ) {
    if (!difyKey) throw new Error('DIFY_KEY is required for Dify Knowledge MCP server')
    this.server = createToolServer('dify-knowledge-server', [
      defineTool({
        name: 'list_knowledges',
        description: 'List the knowledge bases, with the ids by which they can be searched',
        input: z.object({}),
        call: (_given, { signal }) => this.listKnowledges(signal),
      }),
      defineTool({
        name: 'search_knowledge',
        description: 'Search a knowledge base for passages that answer a question',
        input: z.object({
          id: z.string().min(1).describe('The id of the knowledge base'),
          query: z.string().min(1).describe('What to search for'),
          topK: z.int().min(1).max(20).default(5).describe('How many passages are wanted'),
        }),
        call: (given, { signal }) => this.searchKnowledge(given, signal),
      }),
    ])
  }

  private async listKnowledges(signal: AbortSignal): Promise<string> {
    const { data } = await this.ask(`datasets?page=1&limit=${MAX_BASES}`, { signal }, BasesAnswer)
    const bases = data.map(({ id, name, description }) => ({ id, name, description: description ?? '' }))
    return JSON.stringify(bases, null, 2)
  }

  private async searchKnowledge(
    { id, query, topK }: { id: string; query: string; topK: number },
    signal: AbortSignal,
  ): Promise<string> {
    const body = JSON.stringify({
      query,
      retrieval_model: {
        search_method: 'semantic_search',
        reranking_enable: false,
        top_k: topK,
        score_threshold_enabled: false,
      },
    })
    const path = `datasets/${encodeURIComponent(id)}/retrieve`
    const { records } = await this.ask(path, { method: 'POST', body, signal }, RetrievedAnswer)
    const found = records.map(({ score, segment: { content, document } }) => ({
      document: document?.name,
      score,
      content,
    }))
    return JSON.stringify(found, null, 2)
  }

  private async ask<Schema extends z.ZodType>(
    path: string,
    request: RequestInit,
    schema: Schema,
  ): Promise<z.output<Schema>> {
    const host = (this.args[0]?.trim() || API_HOST).replace(/\/$/, '')
    const headers = { Authorization: `Bearer ${this.difyKey}`, 'Content-Type': 'application/json' }
    const response = await fetch(`${host}/${path}`, { ...request, headers })
    if (response.ok) return schema.parse(await response.json())
    throw new Error(`Dify API error: ${response.status} ${await response.text()}`)
  }
}
