import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { expect, it, onTestFinished, vi } from 'vitest'

import { assistantDataService } from '@main/data/assistant/AssistantDataService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { buildFunctionCallToolName } from '@shared/ai/toolNames'
import { testAi, textOf } from '@tests/support/testAi'

import { executeFsRead } from './builtin/fsRead'
import { paginate, readFile } from './builtin/readFile'
import { schemaToJSDoc } from './exposure/toolSignature'
import { createMcpTools, type McpRuntime } from './mcp/createMcpTools'
import { mcpResultToTextSummary } from './mcp/mcpToolEntry'
import { serveMcpTools } from './mcpTools'

/** A server with so many tools, of which the last always asks the user. */
async function withMcpServer(count: number) {
  const test = await testAi()
  const server = mcpServerService.create({
    name: 'Ledger',
    isActive: true,
    disabledAutoApproveTools: [`tool_${count - 1}`],
  })
  const inputSchema = {
    type: 'object',
    properties: { page: { type: 'integer', description: 'Which page of the ledger to open' } },
    required: ['page'],
  }
  const tools = Array.from({ length: count }, (_, index) => ({
    id: buildFunctionCallToolName(server.name, `tool_${index}`),
    name: `tool_${index}`,
    description: `Opens ledger ${index} and reads a page of it`,
    inputSchema,
    serverId: server.id,
    serverName: server.name,
  }))
  const calls: { name: string; args: unknown; callId: string }[] = []
  const aborted: string[] = []
  const runtime: McpRuntime = {
    listTools: () => tools,
    warmToolsCache: async () => {},
    hasFailed: () => false,
    callTool: async (call) => {
      calls.push(call)
      if (call.name === 'tool_0') await new Promise(() => {})
      return { content: [{ type: 'text', text: `${call.name} says 42` }] }
    },
    abortTool: (callId) => aborted.push(callId),
  }
  onTestFinished(serveMcpTools(createMcpTools(runtime)))
  const assistantId = assistantDataService.create({ name: 'Clerk', mcpServerIds: [server.id] }).id
  return { ...test, runtime, tools, calls, aborted, assistantId }
}

it('says whose tools were missing, whether the server is slow or can not be reached', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { addModel, answer, assistantId, runtime } = await withMcpServer(1)
  const missingToolsSink = vi.fn()
  const ask = async (modelId: string) =>
    answer(addModel(modelId, { provider: { providerId: modelId } }), { assistantId, missingToolsSink })
  runtime.listTools = () => []
  await ask('gpt-4o')
  expect(missingToolsSink).not.toHaveBeenCalled()
  runtime.hasFailed = () => true
  await ask('gpt-4.1')
  expect(missingToolsSink.mock.calls).toEqual([['Ledger']])

  runtime.hasFailed = () => false
  runtime.warmToolsCache = () => new Promise(() => {})
  const slow = ask('gpt-4')
  while (missingToolsSink.mock.calls.length < 2) {
    await vi.advanceTimersByTimeAsync(1_000)
    await nextTurn()
  }
  await slow
})

it.each([16_000, 1_000_000])(
  'lets a model with a window of %i find one of 200 tools',
  async (contextWindow) => {
    const { addModel, answer, server, calls, assistantId } = await withMcpServer(200)
    const name = 'mcp__ledger__tool157'
    const invoke = { name: 'tool_invoke', input: { name, params: { page: 3 } } }
    server.next(
      { toolCalls: [{ name: 'tool_search', input: { query: 'ledger 157' } }] },
      { toolCalls: [invoke] },
      { toolCalls: [invoke] },
      'It says 42.',
    )
    const message = await answer(addModel('gpt-4o', { contextWindow }), { assistantId })
    const [first, second, third, last] = server.requests.map(({ call }) => call!)
    // The first one asks the user, which it could not do from behind another tool.
    const inline = ['mcp__ledger__tool199', 'tool_search', 'tool_inspect', 'tool_invoke']
    expect(first!.tools).toEqual(inline)
    expect(second!.prompt).toContain(name)
    expect(third!.prompt).toContain('@param {number} params.page - Which page')
    expect(calls).toMatchObject([{ name: 'tool_157', args: { page: 3 } }])
    expect(last!.prompt).toContain('tool_157 says 42')
    expect(textOf(message)).toBe('It says 42.')
  },
)

it('offers few tools as they are, and stops a running one with its turn', async () => {
  const { addModel, answer, server, calls, aborted, assistantId } = await withMcpServer(2)
  const turn = new AbortController()
  server.next({ toolCalls: [{ name: 'mcp__ledger__tool0', input: { page: 1 }, id: 'call-1' }] })
  const answered = answer(addModel('gpt-4o'), {
    messageId: 'answer-1',
    assistantId,
    requestOptions: { signal: turn.signal },
  })
  await expect.poll(() => calls).toHaveLength(1)
  turn.abort()
  await answered
  expect(server.requests[0]!.call!.tools).toEqual(['fs_read', 'mcp__ledger__tool0', 'mcp__ledger__tool1'])
  expect(aborted).toEqual(['answer-1:call-1'])
})

it('asks for permission by the name that the server gives its tool', async () => {
  const { addModel, answer, server, assistantId } = await withMcpServer(1)
  server.next({ toolCalls: [{ name: 'mcp__ledger__tool0', input: { page: 1 } }] })
  const { parts } = await answer(addModel('gpt-4o'), { assistantId })
  expect(parts).toContainEqual(
    expect.objectContaining({
      state: 'approval-requested',
      toolMetadata: expect.objectContaining({ type: 'mcp', name: 'tool_0', serverName: 'Ledger' }),
    }),
  )
})

it('reads only what was put aside, also through links, and no more than fits', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-outputs-'))
  const [output, secret, link] = ['output.txt', 'secret.txt', 'link.txt'].map((name) =>
    path.join(folder, name),
  )
  writeFileSync(output!, 'one\ntwo\nthree\n')
  writeFileSync(secret!, 'mine')
  symlinkSync(secret!, link!)
  const allowed = new Set([output!])
  expect(await executeFsRead({ path: output!, offset: 2 }, allowed)).toEqual({
    text: '     2\ttwo\n     3\tthree',
    startLine: 2,
    endLine: 3,
    totalLines: 3,
  })
  expect(await executeFsRead({ path: output! }, allowed, 20)).toMatchObject({
    code: 'output-too-large',
    message: expect.stringContaining('limit=1') as string,
  })
  // JSON comes in one line.
  writeFileSync(output!, '0123456789'.repeat(3))
  const pages = [1, 2, 3].map((offset) => executeFsRead({ path: output!, offset, limit: 1 }, allowed, 20))
  expect(await Promise.all(pages)).toMatchObject([
    { text: '     1\t012345678901', totalLines: 3 },
    { text: '     2\t234567890123', totalLines: 3 },
    { text: '     3\t456789', totalLines: 3 },
  ])
  for (const file of [secret!, link!, `${output!}/../secret.txt`]) {
    expect(await executeFsRead({ path: file }, allowed)).toMatchObject({ code: 'access-denied' })
  }
})

it.each([
  [0, 3, { text: 'abc', totalChars: 6, nextOffset: 3 }],
  [3, 1, { text: '😀', totalChars: 6, nextOffset: 5 }],
  [4, 9, { text: 'd', totalChars: 6 }],
  [9, 9, { text: '', totalChars: 6 }],
])('cuts no character in two: from %i on, %i long', (offset, limit, page) => {
  expect(paginate('abc😀d', offset, limit)).toEqual(page)
})

it('tells what it can read when asked for another file', async () => {
  const attachments = [{ fileEntryId: 'a', handle: 'a.txt', displayName: 'a.txt' }]
  const input = { filename: 'b.txt', offset: 0, limit: 0 }
  expect(await readFile(input, { attachments })).toEqual({
    error: 'No attached file named "b.txt". Available: a.txt',
  })
})

it('describes a tool in a few lines', () => {
  const schema = {
    required: ['to'],
    properties: {
      to: { type: 'array', items: { type: 'object', properties: { name: { type: 'string' } } } },
      kind: { enum: ['a', 1], description: 'Which one\nof them' },
    },
  }
  expect(schemaToJSDoc('send', ' ', schema)).toBe(`/**
 * send
 *
 * @param {Object} params - Parameters
 * @param {"a"|1} [params.kind] - Which one
 * @param {Array} params.to - (required)
 * @param {string} [params.to[].name]
 */
function send(params) {}`)
})

it('tells a model of pictures and files that the user got them', () => {
  const content = [
    { type: 'text', text: 'Here:' },
    { type: 'image', data: 'AAAA' },
    { type: 'resource', resource: { blob: 'AAAA', uri: 'a://b' } },
    { type: 'resource', resource: { text: 'words' } },
  ]
  expect(mcpResultToTextSummary({ content })).toBe(
    [
      'Here:',
      '[Image: image/png, delivered to user]',
      '[Resource: application/octet-stream, uri=a://b, delivered to user]',
      'words',
    ].join('\n'),
  )
})
