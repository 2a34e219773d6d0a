import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'

import { type CreateMcpServer, McpServerTypeSchema } from '@shared/data/mcp'
import { getMcpServerType } from '@shared/data/mcp/config'
import type { HostedServers, McpHost } from '@shared/ipc/mcp'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { parseJSON } from '@shared/utils/parseJson'
import { z } from 'zod'

import { application } from '../../core/application'
import { atomicWriteFile } from '../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { openSecret, sealSecret } from '../../data/db/secrets'
import { mcpServerService } from '../../data/mcp/McpServerService'

const logger = loggerService.withContext('McpHostedServers')

/** Services that run MCP servers for people. With the person's token they say which. */

const TIMEOUT_MS = 30_000
const PAGE_SIZE = 20

export async function syncHostedServers(host: McpHost): Promise<HostedServers> {
  const token = getToken(host)
  try {
    const servers = await (host === 'bailian' ? fetchBailianServers(token) : fetchModelScopeServers(token))
    await renewHeaders(servers)
    return { state: 'ok', servers }
  } catch (error) {
    if (error instanceof UnauthorizedError) {
      await saveToken(host, '')
      return { state: 'unauthorized' }
    }
    logger.error(`${host} sync error:`, error)
    return { state: 'error', details: getErrorMessage(error) }
  }
}

class UnauthorizedError extends Error {}

async function ask(address: string, token: string): Promise<unknown> {
  const response = await fetch(address, {
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (response.status === 401 || response.status === 403) throw new UnauthorizedError()
  if (!response.ok) throw new Error(`Status: ${response.status}`)
  return response.json()
}

/** Services leave fields out, or say null. */
const text = z.string().nullish().catch(undefined)
const texts = z.array(z.string()).nullish().catch(undefined)

const BailianAnswer = z.object({
  success: z.boolean().optional(),
  message: text,
  total: z.number().default(0),
  data: z
    .array(
      z.object({
        name: text,
        description: text,
        type: text,
        operationalUrl: text,
        active: z.boolean().nullish(),
        provider: text,
        providerUrl: text,
        logoUrl: text,
        tags: texts,
      }),
    )
    .nullish(),
})

async function fetchBailianServers(token: string): Promise<CreateMcpServer[]> {
  const servers: CreateMcpServer[] = []
  for (let page = 1; ; page += 1) {
    const address = `https://dashscope.aliyuncs.com/api/v1/mcps/user/list?pageNo=${page}&pageSize=${PAGE_SIZE}`
    const { success, message, data, total } = BailianAnswer.parse(await ask(address, token))
    if (success === false) throw new Error(message || 'Fetch failed')
    for (const server of data ?? []) {
      if (!server.operationalUrl) continue
      const type = McpServerTypeSchema.safeParse(server.type)
      servers.push({
        name: server.name || `Bailian Server ${randomUUID()}`,
        description: server.description ?? '',
        type: type.success ? type.data : getMcpServerType(server.operationalUrl),
        baseUrl: server.operationalUrl,
        isActive: server.active ?? false,
        provider: server.provider ?? undefined,
        providerUrl: server.providerUrl ?? undefined,
        logoUrl: server.logoUrl ?? '',
        tags: server.tags ?? [],
        headers: { Authorization: `Bearer ${token}` },
      })
    }
    if (page * PAGE_SIZE >= total || !data?.length) return servers
  }
}

const ModelScopeAnswer = z.object({
  Data: z
    .object({
      Result: z
        .array(
          z.object({
            id: z.union([z.string(), z.number()]).transform(String),
            name: text,
            chinese_name: text,
            description: text,
            operational_urls: z.array(z.object({ url: text })).nullish(),
            logo_url: text,
            tags: texts,
          }),
        )
        .nullish(),
    })
    .nullish(),
})

async function fetchModelScopeServers(token: string): Promise<CreateMcpServer[]> {
  const site = 'https://www.modelscope.cn'
  const answer = ModelScopeAnswer.parse(await ask(`${site}/api/v1/mcp/services/operational`, token))
  return (answer.Data?.Result ?? []).flatMap((server): CreateMcpServer[] => {
    const baseUrl = server.operational_urls?.[0]?.url
    if (!baseUrl) return []
    return [
      {
        name: server.chinese_name || server.name || `ModelScope Server ${randomUUID()}`,
        description: server.description ?? '',
        type: getMcpServerType(baseUrl),
        baseUrl,
        isActive: true,
        provider: 'ModelScope',
        providerUrl: `${site}/mcp/servers/${server.id}`,
        logoUrl: server.logo_url ?? '',
        tags: server.tags ?? [],
      },
    ]
  })
}

/** A new token also reaches the servers that the person has added with an earlier one. */
async function renewHeaders(servers: readonly CreateMcpServer[]): Promise<void> {
  for (const stored of mcpServerService.list().items) {
    const headers = servers.find(({ baseUrl }) => baseUrl === stored.baseUrl)?.headers
    if (!headers || stored.headers?.['Authorization'] === headers['Authorization']) continue
    mcpServerService.update(stored.id, { headers: { ...stored.headers, ...headers } })
    const refreshed = application.get('McpCatalogService').refreshTools(stored.id)
    refreshed.catch(() => {}) // Its page says what is wrong.
  }
}

// ---- tokens ----------------------------------------------------------------------------------------------------

const PLACE = 'mcp.hosted_tokens'
const tokensFile = () => application.getPath('feature.mcp.oauth', 'hosted_tokens.json')

export const getToken = (host: McpHost): string => readTokens()[host] ?? ''

export async function saveToken(host: McpHost, token: string): Promise<void> {
  const tokens = { ...readTokens(), [host]: token.trim() }
  await atomicWriteFile(tokensFile(), sealSecret(JSON.stringify(tokens), PLACE), { mode: 0o600 })
}

function readTokens(): Partial<Record<McpHost, string>> {
  try {
    const opened = openSecret(readFileSync(tokensFile(), 'utf8'), PLACE)
    return (opened ? parseJSON(opened) : undefined) ?? {}
  } catch (error) {
    if (!isNodeError(error, 'ENOENT')) logger.warn('The tokens of hosted services can not be read', error)
    return {}
  }
}
