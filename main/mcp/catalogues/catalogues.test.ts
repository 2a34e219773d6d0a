import { readFileSync } from 'node:fs'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { testApp, type TestApp } from '@tests/support/testApp'

import { McpCatalogService } from '../McpCatalogService'
import { McpRuntimeService } from '../McpRuntimeService'
import { McpPackageService } from '../packages/McpPackageService'
import { getToken, saveToken, syncHostedServers } from './hostedServers'
import { getMcpConfigSampleFromReadme, searchPackages } from './packageSearch'

const services = { DbService, CacheService, McpPackageService, McpRuntimeService, McpCatalogService }
let app: TestApp<typeof services>

/** Answers in place of the services. */
const pretend = (answer: (url: URL, init?: RequestInit) => unknown) =>
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const found = answer(new URL(input as string), init)
    return typeof found === 'number' ? new Response('', { status: found }) : Response.json(found)
  })

beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await app.stop()
})

it('finds all servers that a person runs at a service, and brings them a new token', async () => {
  const server = (id: number) => ({
    id,
    name: `s${id}`,
    operationalUrl: `https://a.test/${id}/mcp`,
    type: null,
  })
  const asked = pretend((url) => {
    const page = Number(url.searchParams.get('pageNo'))
    return { success: true, total: 45, data: page === 3 ? [server(3), { id: 9 }] : [server(page)] }
  })
  await saveToken('bailian', 'old')
  const first = await syncHostedServers('bailian')
  expect(asked).toHaveBeenCalledTimes(3)
  expect(first).toMatchObject({ state: 'ok', servers: [{ name: 's1' }, { name: 's2' }, { name: 's3' }] })
  if (first.state !== 'ok') return
  const { id } = mcpServerService.create({ ...first.servers[0]!, isActive: false })

  await saveToken('bailian', 'new')
  await syncHostedServers('bailian')
  expect(mcpServerService.getById(id).headers).toEqual({ Authorization: 'Bearer new' })
  const file = application.getPath('feature.mcp.oauth', 'hosted_tokens.json')
  expect(readFileSync(file, 'utf8')).not.toContain('new')
})

it('forgets a token that the service refuses, and no other', async () => {
  await saveToken('modelscope', 'a')
  pretend(() => 404)
  expect(await syncHostedServers('modelscope')).toEqual({ state: 'error', details: 'Status: 404' })
  expect(getToken('modelscope')).toBe('a')
  pretend(() => 403)
  expect(await syncHostedServers('modelscope')).toEqual({ state: 'unauthorized' })
  expect(getToken('modelscope')).toBe('')
})

it('finds the packages of a scope that can be run', async () => {
  pretend((url) => {
    if (url.pathname === '/-/v1/search')
      return { objects: ['@a/tool', '@a/lib', '@a/gone', 'other'].map((name) => ({ package: { name } })) }
    const name = decodeURIComponent(url.pathname.slice(1))
    if (name === '@a/gone') return 404
    const versions = { '1.0.0': name === '@a/tool' ? { bin: { tool: 'a.js' } } : {} }
    return { name, description: 'A tool', 'dist-tags': { latest: '1.0.0' }, versions }
  })
  expect(await searchPackages('@a')).toEqual([{ name: '@a/tool', description: 'A tool', version: '1.0.0' }])
  await expect(searchPackages('a')).rejects.toThrow('Scope must start with "@"')
})

it('takes the first way by npx that a documentation proposes', () => {
  const sample = (command: string) =>
    `{ "mcpServers": { "a": { "command": "${command}", "args": [], "env": { "K": "" } } } }`
  expect(getMcpConfigSampleFromReadme(`${sample('uvx')} or ${sample('npx')}`)).toMatchObject({
    command: 'npx',
  })
  expect(getMcpConfigSampleFromReadme(sample('uvx'))).toBeUndefined()
  expect(getMcpConfigSampleFromReadme(`"mcpServers": { oops } ${sample('npx')}`)).toBeUndefined()
})
