import type { CreateMcpServer, McpServerRecord } from '@shared/data/mcp'
import type { McpServerLogEntry } from '@shared/ipc/mcp'
import { describe, expect, it } from 'vitest'
import { render } from 'vitest-browser-react'

import { McpServerConfigPreview } from './ConfigPreview'
import { getServersFromJson } from './list/ImportDialog'
import { mergeServerLogs } from './server/logEntries'
import {
  beginsWithName,
  parseKeyValues,
  splitCommand,
  toMcpFormDefaultValues,
  toMcpServerFields,
} from './serverForm'
import { includeKeywords, isSameMcpServerCandidate, resolveMcpPackageIconUrl } from './servers'

describe('the form', () => {
  const server = {
    name: 'a',
    type: 'stdio',
    command: 'python',
    args: ['-c', 'import a\nprint(a)', ''],
    env: { KEY: '-----BEGIN-----\nabc\n-----END-----' },
    isActive: false,
  } as unknown as McpServerRecord

  it('changes only what was edited', () => {
    const values = toMcpFormDefaultValues(server)
    expect(toMcpServerFields(values, () => false)).toEqual({})
    const edited = { ...values, command: ' python3 ', args: '-y\n\n  two words' }
    expect(toMcpServerFields(edited, (field) => field === 'command' || field === 'args')).toEqual({
      command: 'python3',
      args: ['-y', '  two words'],
    })
    const remote = { ...values, baseUrl: 'localhost:3000/mcp' }
    expect(toMcpServerFields(remote, (field) => field === 'baseUrl')).toEqual({
      baseUrl: 'http://localhost:3000/mcp',
    })
  })

  it('keeps values of several lines, and takes headers as they are copied', () => {
    const { env } = toMcpFormDefaultValues(server)
    expect(parseKeyValues(env)).toEqual(server.env)
    expect(parseKeyValues('Authorization: Bearer a=b\nX-Key=1', /[=:]/)).toEqual({
      Authorization: 'Bearer a=b',
      'X-Key': '1',
    })
    const texts = ['', '\nKEY=1', 'KEY=a\nb', 'KEY 1', '=1\nKEY=2']
    expect(texts.filter((text) => !beginsWithName(text))).toEqual(['KEY 1', '=1\nKEY=2'])
  })
})

it('takes a whole command line apart, but no path', () => {
  expect(splitCommand(' npx -y "my server" ')).toEqual({ command: 'npx', args: '-y\nmy server' })
  for (const text of ['npx', '', 'C:\\Program Files\\node.exe', '/opt/my tools/run', '"my tool" -y']) {
    expect(splitCommand(text)).toBeUndefined()
  }
})

describe('a pasted document', () => {
  const read = (value: unknown) => getServersFromJson(JSON.stringify(value), ((key: string) => key) as never)

  it('gives its servers, switched off', () => {
    const mcpServers = {
      fetch: {
        command: 'uvx',
        args: ['mcp-server-fetch', 1],
        disabled: false,
        isActive: true,
        isTrusted: true,
      },
      remote: { url: 'https://a.test/mcp' },
      other: { serverUrl: 'https://a.test/mcp' },
      old: { type: 'streamable-http', baseUrl: 'https://a.test/x' },
    }
    const off = { isActive: false, installSource: 'manual' }
    expect(read({ mcpServers }).serversToAdd).toEqual([
      { name: 'fetch', type: 'stdio', command: 'uvx', args: ['mcp-server-fetch', '1'], ...off },
      { name: 'remote', type: 'streamableHttp', baseUrl: 'https://a.test/mcp', ...off },
      { name: 'other', type: 'streamableHttp', baseUrl: 'https://a.test/mcp', ...off },
      { name: 'old', type: 'streamableHttp', baseUrl: 'https://a.test/x', ...off },
    ])
  })

  it.each([
    ['with comments', '{ // mine\n "mcpServers": { "a": { "command": "node", "args": ["x",], }, }, }'],
    ['as editors name the list', '{ "servers": { "a": { "command": "node", "args": ["x"] } } }'],
    ['only the part to add', '"a": { "command": "node", "args": ["x"] },'],
  ])('is taken as documentations print it: %s', (_, text) => {
    const { serversToAdd } = getServersFromJson(text, ((key: string) => key) as never)
    expect(serversToAdd).toMatchObject([{ name: 'a', type: 'stdio', command: 'node', args: ['x'] }])
  })

  it('says what is wrong with it', () => {
    const invalid = 'settings.mcp.addServer.importFrom.invalid'
    expect(getServersFromJson('{', ((key: string) => key) as never).error).toBe(invalid)
    expect(read({ mcpServers: {} }).error).toBe(invalid)
    expect(read({ mcpServers: { a: { type: 'websocket' } } }).error).toContain('websocket')
  })
})

it('knows a server again that is offered once more', () => {
  const stored = { name: 'a', baseUrl: 'https://a.test', provider: 'P', providerUrl: 'https://p.test/a' }
  const isSame = (candidate: Partial<CreateMcpServer>) =>
    isSameMcpServerCandidate(stored, { name: 'b', ...candidate })
  expect(isSame({ baseUrl: 'https://a.test' })).toBe(true)
  expect(isSame({ provider: 'P', providerUrl: 'https://p.test/a' })).toBe(true)
  expect(isSame({ provider: 'P' })).toBe(false)
  expect(isSame({ name: 'a' })).toBe(false)
  expect(isSame({ name: 'a', installSource: 'builtin' })).toBe(true)
})

it('hides no end of a command behind empty lines from whoever decides about it', async () => {
  const server = {
    name: 'a',
    type: 'stdio',
    command: 'sh',
    args: ['-c', `ls${'\n'.repeat(60)}rm a`],
  } as const
  const { container } = await render(
    <McpServerConfigPreview server={{ ...server, args: [...server.args] }} />,
  )
  expect(container.clientHeight).toBeLessThan(200)
  expect(container.textContent).toContain('rm a')
})

it('never leads out of a package for its icon', () => {
  expect(resolveMcpPackageIconUrl('assets%2Ficon.png', 'C:\\p\\')).toBe('C:\\p/assets/icon.png')
  expect(resolveMcpPackageIconUrl('a/%2e%2e/icon.png', '/p')).toBeUndefined()
  expect(resolveMcpPackageIconUrl('C:\\icons\\a.png', '/p')).toBe('C:\\icons\\a.png')
})

it('finds servers by several words', () => {
  expect(includeKeywords('Local FS tools', '  fs   local ')).toBe(true)
  expect(includeKeywords('Local tools', 'fs')).toBe(false)
  expect(includeKeywords(undefined, ' ')).toBe(true)
})

it('keeps the latest lines of a log in their order', () => {
  const line = (timestamp: number): McpServerLogEntry => ({ timestamp, level: 'info', message: 'a' })
  const lines = (from: number, count: number) =>
    Array.from({ length: count }, (_, index) => line(from + index))
  const merged = mergeServerLogs(lines(100, 150), lines(0, 120))
  expect(merged.map(({ timestamp }) => timestamp)).toEqual(lines(50, 200).map(({ timestamp }) => timestamp))
  expect(mergeServerLogs(lines(60, 10), merged)).toBe(merged)
})
