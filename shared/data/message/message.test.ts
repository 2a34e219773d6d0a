import { describe, expect, it } from 'vitest'

import {
  applyApprovalDecisions,
  completeApprovalWait,
  getKnowledgeBaseIdsFromParts,
  isBlankUserTurn,
  mergeMessageRuntimeStats,
  type MessagePart,
  type PersistedToolOutputRef,
  extractPreview,
  getShownText,
  projectMessagePartsForRenderer,
  projectStreamChunkForRenderer,
  readZentriMeta,
  shouldDeferToolOutput,
  stripPartParentToolMetadata,
  withZentriMeta,
} from '.'

const text = (content: string): MessagePart => ({ type: 'text', text: content })
const data = (name: string, content: unknown) => ({ type: `data-${name}`, data: content }) as MessagePart

describe('what a message says', () => {
  it.each<[string, MessagePart[]]>([
    ['hello', [{ type: 'reasoning', text: 'hm' }, text(' \n'), text(' hello ')]],
    ['it failed', [text(' '), data('error', { message: ' it failed' })]],
    ['short', [data('compact', { compactedContent: 'short' })]],
    ['code', [data('code', { content: 'code' }), text('later')]],
    ['', [data('clear', {}), { type: 'file', mediaType: 'image/png', url: '' }]],
    [`${'👍'.repeat(50)}…`, [text('👍'.repeat(51))]],
    ['👍'.repeat(50), [text('👍'.repeat(50))]],
  ])('previews as "%s"', (preview, parts) => {
    expect(extractPreview(parts)).toBe(preview)
  })

  it('takes the last knowledge scope that makes sense', () => {
    const older = data('knowledge-scope', { baseIds: ['a', 'b', 'a'] })
    const odd = data('knowledge-scope', { baseIds: ['c'], extra: 1 })
    expect(getKnowledgeBaseIdsFromParts([older, odd, data('knowledge-scope', { baseIds: [''] })])).toEqual([
      'a',
      'b',
    ])
    expect(getKnowledgeBaseIdsFromParts([odd])).toBeUndefined()
  })

  it('waits for the user only where nothing is written', () => {
    const isBlank = (role: string, parts: MessagePart[]) =>
      isBlankUserTurn({ role, status: 'success', parts })
    expect(isBlank('user', [])).toBe(true)
    expect(isBlank('user', [text(' ')])).toBe(true)
    expect(isBlank('user', [data('clear', {})])).toBe(false)
    expect(isBlank('assistant', [])).toBe(false)
  })
})

describe("the application's notes on a part", () => {
  it('are read field by field, and stay the same object', () => {
    const part = {
      type: 'file',
      mediaType: 'text/plain',
      url: '',
      providerMetadata: { zentri: { fileEntryId: 'f1', composerFileKind: 'from-the-past' } },
    } as const
    expect(readZentriMeta(part)).toEqual({ fileEntryId: 'f1' })
    expect(readZentriMeta({ ...part })).toBe(readZentriMeta(part))
  })

  it('are found on tool calls, where the SDK keeps them elsewhere', () => {
    const tool = { type: 'mcp', serverName: 'files' } as const
    const part: MessagePart = {
      type: 'dynamic-tool',
      toolName: 'read',
      toolCallId: '1',
      state: 'input-available',
      input: {},
      callProviderMetadata: { zentri: { tool } },
    }
    expect(readZentriMeta(part)).toEqual({ tool })
  })

  it('are added beside those of others', () => {
    const part: MessagePart = {
      type: 'reasoning',
      text: '',
      providerMetadata: { openai: { id: '1' }, zentri: { startedAt: 5, later: true } },
    }
    expect(withZentriMeta(part, { thinkingMs: 7 }).providerMetadata).toEqual({
      openai: { id: '1' },
      zentri: { startedAt: 5, later: true, thinkingMs: 7 },
    })
  })
})

describe('tool outputs on their way to a window', () => {
  const call = (output: unknown): MessagePart => ({
    type: 'tool-read',
    toolCallId: 'call',
    state: 'output-available',
    input: {},
    output,
  })
  const address = { topicId: 't', messageId: 'm', toolCallId: 'call' }
  const cycle: { self?: unknown } = {}
  cycle.self = cycle

  it.each([
    ['a short one', 'x', false],
    ['a long one', 'x'.repeat(32_768), true],
    ['one that is long in bytes alone', '漢'.repeat(22_000), true],
    ['none', null, false],
    ['one that stayed behind already', { $deferredToolResult: address, excerpt: 'x'.repeat(40_000) }, false],
    ['one that JSON cannot hold', cycle, false],
  ])('%s', (_name, output, isDeferred) => {
    expect(shouldDeferToolOutput(output)).toBe(isDeferred)
  })

  it('leaves a list without large outputs as it is', () => {
    const parts = [text('a'), call('b')]
    expect(projectMessagePartsForRenderer(parts, 't', 'm')).toBe(parts)
  })

  it('shows the excerpt and the skeleton of an output that lies in files', () => {
    const blob = (key: string, head: string, tail: string) => ({
      key,
      head,
      tail,
      fileEntryId: key,
      vfsFilename: key,
      totalChars: 10,
      totalLines: 2,
    })
    const ref: PersistedToolOutputRef = {
      shape: 'entities',
      skeleton: [{ title: 'one' }],
      blobRefs: [blob('/0', 'start', ''), blob('/1', '', 'end')],
    }
    const [part] = projectMessagePartsForRenderer([call({ $persistedToolOutput: ref })], 't', 'm')
    expect(part).toMatchObject({
      output: {
        $deferredToolResult: address,
        excerpt: { head: 'start', tail: 'end', totalChars: 20, totalLines: 4 },
        skeleton: [{ title: 'one' }],
      },
    })
  })

  it('holds back a chunk only when the window can ask for the rest', () => {
    const chunk = { type: 'tool-output-available', toolCallId: 'call', output: 'x'.repeat(40_000) }
    expect(projectStreamChunkForRenderer(chunk, 't')).toBe(chunk)
    expect(projectStreamChunkForRenderer(chunk, 't', 'm').output).toEqual({ $deferredToolResult: address })
  })
})

describe('approvals', () => {
  const asking: MessagePart = {
    type: 'tool-run',
    toolCallId: '1',
    state: 'approval-requested',
    input: { a: 1 },
    approval: { id: 'ask' },
  }

  it('take the last decision, with its input when it brings one', () => {
    const parts = [asking, text('a')]
    const decided = applyApprovalDecisions(parts, [
      { approvalId: 'ask', approved: false, reason: 'no' },
      { approvalId: 'ask', approved: true, updatedInput: {} },
      { approvalId: 'other', approved: true },
    ])
    expect(decided).toEqual([
      { ...asking, input: {}, state: 'approval-responded', approval: { id: 'ask', approved: true } },
      parts[1],
    ])
    expect(applyApprovalDecisions(decided, [{ approvalId: 'ask', approved: false }])).toEqual(decided)
  })

  it('end the wait in the timing, never before it began', () => {
    const span = { id: 's', kind: 'approval-wait', approvalId: 'ask', startedAt: 50 }
    const stats = { runtimeTiming: { startedAt: 1, spans: [span] }, totalTokens: 3 }
    const ended = completeApprovalWait(stats, 'ask', 10)
    expect(ended).toEqual({
      runtimeTiming: { startedAt: 1, spans: [{ ...span, completedAt: 50 }] },
      totalTokens: 3,
    })
    expect(completeApprovalWait(ended, 'ask', 99)).toBe(ended)
  })
})

it('merges timings span by span and drops the times of older messages', () => {
  const span = (id: string, kind: string, startedAt: number, completedAt?: number) => ({
    id,
    kind,
    startedAt,
    ...(completedAt && { completedAt }),
  })
  const merged = mergeMessageRuntimeStats(
    {
      timeCompletionMs: 5,
      totalTokens: 3,
      runtimeTiming: { startedAt: 2, completedAt: 9, spans: [span('b', 'tool', 5, 8), span('c', 'tool', 6)] },
    },
    {
      contextTokens: 4,
      runtimeTiming: {
        startedAt: 1,
        spans: [span('b', 'tool', 4, 7), span('c', 'wait', 1), span('a', 'tool', 4)],
      },
    },
  )
  expect(merged).toEqual({
    totalTokens: 3,
    contextTokens: 4,
    runtimeTiming: {
      startedAt: 1,
      completedAt: 9,
      spans: [span('a', 'tool', 4), span('b', 'tool', 4, 8), span('c', 'tool', 6)],
    },
  })
  expect(mergeMessageRuntimeStats(null, {})).toBeUndefined()
})

it('shows a step of a subagent as its own conversation has it', () => {
  const marks = (parent: object) => ({
    providerMetadata: { 'claude-code': { ...parent, sdkBlockType: 'x' } },
  })
  const step = { ...text('Found'), ...marks({ parentToolCallId: 'c1' }), parentToolUseId: 'c1' }
  expect(stripPartParentToolMetadata(step)).toEqual({ ...text('Found'), ...marks({}) })
  const own = { ...text('Mine'), ...marks({}) }
  expect(stripPartParentToolMetadata(own)).toBe(own)
})

it('names the tokens of a text in place of what they stand for', () => {
  const token = (label: string, textOffset: number, promptText?: string) => ({
    id: label,
    kind: 'reference' as const,
    label,
    index: textOffset,
    textOffset,
    ...(promptText && { promptText }),
  })
  const tokens = [token('B', 6, '<all of b>'), token('A', 3), token('gone', 1, 'x')]
  const part = withZentriMeta(
    { type: 'text', text: 'Ask   <all of b>!' },
    { composer: { version: 1, tokens } },
  )
  expect(getShownText(part)).toBe('AskA   B!')
})
