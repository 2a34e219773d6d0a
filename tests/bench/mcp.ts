import { rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'

import { findMcpTools } from '@main/ai/tools/mcpTools'
import { CacheService } from '@main/data/CacheService'
import { assistantDataService } from '@main/data/assistant/AssistantDataService'
import { DbService } from '@main/data/db/DbService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { McpCatalogService } from '@main/mcp/McpCatalogService'
import { McpRuntimeService } from '@main/mcp/McpRuntimeService'
import { McpPackageService } from '@main/mcp/packages/McpPackageService'

import { DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'

import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

/** How long answers wait for the tools of MCP servers, when one of ten servers never answers. */

const app = await testApp({
  services: { DbService, CacheService, McpPackageService, McpRuntimeService, McpCatalogService },
})
process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))

/** Takes every connection and says nothing; the others serve from memory. */
const silent = createServer(() => {})
await new Promise<void>((resolve) => silent.listen(0, '127.0.0.1', resolve))
const baseUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/mcp`
mcpServerService.create({ name: 'silent', type: 'streamableHttp', baseUrl, isActive: true })
for (let index = 0; index < 9; index++) {
  mcpServerService.create({
    name: '@zentri/filesystem',
    type: 'inMemory',
    args: [app.folder],
    isActive: true,
  })
}
const assistant = assistantDataService.create({
  name: 'Tester',
  settings: { ...DEFAULT_ASSISTANT_SETTINGS, mcpMode: 'auto' },
})

async function resolveTools(): Promise<number> {
  const start = performance.now()
  const ids = await findMcpTools()!.resolveAssistantMcpToolIds(assistant.id)
  if (ids.length === 0) throw new Error('The nine other servers have tools')
  return performance.now() - start
}

export const benchmarks: Benchmark[] = [
  { name: 'First answer beside an MCP server that hangs', unit: 'ms', target: 15_100, run: resolveTools },
  { name: 'Later answers beside it', unit: 'ms', target: 50, run: resolveTools },
]
