import type { McpServerRecord } from '@shared/data/mcp'
import { type MessagePart, STOPPED_CALL_ERROR } from '@shared/data/message'
import { describe, expect, it } from 'vitest'

import { isToolAutoApproved } from './mcpApproval'
import { getAskUserQuestionAnswers, parseAskUserQuestionToolInput } from './askUserQuestion'
import { extractOutputMetadata } from './outputMetadata'
import { getNextTaskOrdinalId, getTaskTitle } from './taskRecords'
import { overwriteLines } from './terminal/shellTokens'
import { normalizeOutputString, parseOutput, toText, truncateOutput } from './toolOutputs'
import { buildToolResponseFromPart, getCallName } from './toolResponse'

const call = (toolName: string, more: object = {}) =>
  ({
    type: 'dynamic-tool',
    toolName,
    toolCallId: 'c1',
    state: 'input-available',
    input: {},
    ...more,
  }) as MessagePart
const done = (output: unknown) => ({ state: 'output-available', output })
const read = (part: MessagePart) => buildToolResponseFromPart(part, 'fallback')!

it.each([
  ['a tool that finds tools', call('tool_search', done({ metadata: { type: 'mcp' } })), 'builtin'],
  [
    'what the output says',
    call('mcp__a__b', done({ content: 'x', metadata: { type: 'builtin' } })),
    'builtin',
  ],
  ['an MCP tool by its name', { ...call('x'), type: 'tool-mcp__a__b' } as MessagePart, 'mcp'],
  ['half such a name', { ...call('x'), type: 'tool-mcp__a' } as MessagePart, 'builtin'],
  ['half such a name, unknown to the SDK', call('mcp__a'), 'mcp'],
  ['what the provider runs', call('web_search', { providerExecuted: true }), 'provider'],
  ["an agent's tool", call('Bash'), 'provider'],
  ['the shell that agents have on most computers with Windows', call('PowerShell'), 'provider'],
  ['a tool that nobody knows', call('look_up'), 'mcp'],
])('tells who runs %s', (_, part, type) => {
  expect(read(part).tool.type).toBe(type)
})

it('names MCP tools for people and for the model', () => {
  const { tool } = read(call('mcp__my__files__readFile'))
  expect(tool).toMatchObject({
    name: 'readFile',
    serverName: 'my__files',
    id: 'my__files__mcp__my__files__readFile',
  })
  expect(getCallName(tool)).toBe('mcp__my__files__readFile')
  // Before it has run, too, as when the person is asked.
  const toolMetadata = { type: 'mcp', name: 'read_file', serverId: 's', serverName: 'My files' }
  const asked = read(call('mcp__myFiles__readFile', { toolMetadata })).tool
  expect(asked).toMatchObject({ name: 'read_file', serverName: 'My files' })
  expect(getCallName(asked)).toBe('mcp__myFiles__readFile')
})

it('leaves foreign outputs alone that only look like ours', () => {
  const resource = { kind: 'Pod', metadata: { name: 'web' }, content: 1 }
  expect(extractOutputMetadata(resource)).toEqual({ response: resource })
  const ours = { content: [{ type: 'text', text: 'hi' }], metadata: { type: 'mcp', serverId: 7 } }
  expect(extractOutputMetadata(ours)).toEqual({ response: ours, metadata: { type: 'mcp' } })
  expect(extractOutputMetadata({ ...ours, content: 'hi' }).response).toBe('hi')
})

it('follows a call from its first letter to its end', () => {
  const input = '{"command":"ls'
  expect(read(call('Bash', { state: 'input-streaming', input }))).toMatchObject({
    status: 'streaming',
    partialArguments: input,
  })
  expect(read(call('Bash', { input, ...done('a') }))).not.toHaveProperty('partialArguments')
  const failed = read(call('Bash', { state: 'output-error', errorText: 'No shell' }))
  expect(failed.response).toMatchObject({ isError: true })
  expect(toText(failed.response)).toBe('No shell')
  const stopped = read(call('Bash', { state: 'output-error', errorText: STOPPED_CALL_ERROR }))
  expect(stopped).toMatchObject({ status: 'stopped', response: undefined })
  expect(buildToolResponseFromPart(call('Bash', { toolCallId: '' }))).toBeUndefined()
  expect(read(call('Bash', { toolCallId: '' })).toolCallId).toBe('fallback')
})

describe('reads outputs', () => {
  it.each([
    ['a text', 'a<system-reminder>psst</system-reminder>', 'a'],
    ['blocks', [{ type: 'text', text: 'a' }, { type: 'image' }, { type: 'text', text: 'b' }], 'ab'],
    ['a file', { file: { content: 'a' } }, 'a'],
    ['no file', { file: { content: 42 } }, undefined],
  ])('that are %s', (_, output, text) => expect(normalizeOutputString(output)).toBe(text))

  it('of the search for tools', () => {
    expect(parseOutput([{ type: 'tool_reference', tool_name: 'x' }])).toEqual({ matches: ['x'] })
    expect(parseOutput({ a: 1 })).toEqual({ matches: [], message: '{\n  "a": 1\n}' })
  })

  it.each([
    [85, 85],
    [80, 100],
  ])('up to a line that ends at %i of 100', (lineEnd, length) => {
    const text = `${'a'.repeat(lineEnd)}\n${'b'.repeat(100)}`
    expect(truncateOutput(text, 100)).toMatchObject({
      data: text.slice(0, length),
      originalLength: text.length,
    })
  })

  it('that say why a call was refused', () => {
    const output = '<tool_use_error>String not found.\nString: <b></tool_use_error>'
    expect(truncateOutput(output).data).toBe('String not found.\nString: <b>')
  })

  it('that an agent has in a file', () => {
    const output =
      '<persisted-output>\nOutput too large (1.5KB). Full output saved to: /tmp/a b/x.txt\n\nPreview (first 2KB):\n1\n2:\n\n3\n...\n</persisted-output>'
    expect(truncateOutput(output)).toEqual({
      data: '1\n2:\n\n3',
      isTruncated: true,
      originalLength: 1536,
      file: '/tmp/a b/x.txt',
    })
  })
})

it('refuses a question with a single choice', () => {
  const ask = (count: number) => ({
    questions: [
      { question: 'Which?', header: 'H', options: Array.from({ length: count }, () => ({ label: 'a' })) },
    ],
  })
  expect([1, 2, 4, 5].map((count) => Boolean(parseAskUserQuestionToolInput(ask(count))))).toEqual([
    false,
    true,
    true,
    false,
  ])
})

it('finds the answers to questions in what the agent was told', () => {
  const output =
    'Your questions have been answered: "Who says "no"?"="Nobody", "What?"="Nuts, Milk". You can now continue.'
  expect(getAskUserQuestionAnswers(output)).toEqual({ 'Who says "no"?': 'Nobody', 'What?': 'Nuts, Milk' })
  expect(getAskUserQuestionAnswers('The user said "no"')).toEqual({})
})

it('finds what tasks are called', () => {
  expect(getTaskTitle({ title: 'Task 3', subject: { title: 'Fix it' } })).toBe('Fix it')
  expect(getTaskTitle({}, '#3')).toBeUndefined()
  expect(getNextTaskOrdinalId(new Set(['1', '2']))).toBe('3')
})

it('asks by the rule of the server whose tool is called, also where two servers would name theirs alike', () => {
  const server = (id: string, name: string, disabledAutoApproveTools: string[]) =>
    ({ id, name, disabledAutoApproveTools, isActive: true }) as McpServerRecord
  const servers = [server('a', 'my server', ['delete']), server('b', 'my-server', [])]
  const catalogue = [
    { id: 'mcp__myServer__delete', name: 'delete', serverId: 'a' },
    { id: 'mcp__myServer__delete_1abc234', name: 'delete', serverId: 'b' },
  ]
  const isApproved = (serverId: string, callName: string) =>
    isToolAutoApproved(
      { servers, catalogue },
      { type: 'mcp', id: `${serverId}__${callName}`, name: 'delete', serverId },
    )
  expect(isApproved('a', 'mcp__myServer__delete')).toBe(false)
  expect(isApproved('b', 'mcp__myServer__delete_1abc234')).toBe(true)
  expect(isApproved('c', 'mcp__other__delete')).toBe(false)
  // As agents call them.
  expect(isApproved('a', 'mcp__a__delete')).toBe(false)
  expect(isApproved('b', 'mcp__b__delete')).toBe(true)
})

it('shows of a progress bar where it stands, as a terminal does', () => {
  expect(overwriteLines('Loading\r\n10 %\r50 %\r100 %\ndone\r')).toBe('Loading\n100 %\ndone')
})
