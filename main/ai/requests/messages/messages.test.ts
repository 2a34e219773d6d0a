import type { ModelMessage } from 'ai'
import { Document, Packer, Paragraph } from 'docx'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { describe, expect, it, onTestFinished, vi } from 'vitest'

import type { ChatMessage } from '@shared/ai/chat'
import type { FilePart, MessagePart } from '@shared/data/message'

import { capInlineText, collectFileAttachments, prepareChatMessages } from './attachments'
import { finalizeInterruptedParts, mergeErrorIntoMessage } from './endings'
import { fromModelMessages, groupIntoTurns, type HistoryMessage, toModelMessages } from './history'
import { toModelPrompt } from './modelPrompt'

const user = (...parts: MessagePart[]): ChatMessage => ({ id: '1', role: 'user', parts })
const text = (value: string): MessagePart => ({ type: 'text', text: value })
const file = (mediaType: string, url: string, filename?: string): FilePart => ({
  type: 'file',
  mediaType,
  url,
  ...(filename && { filename }),
})

describe('a history', () => {
  const call = (id: string) => ({ type: 'tool-call' as const, toolCallId: id, toolName: 'look', input: {} })
  const result = (id: string) => ({
    type: 'tool-result' as const,
    toolCallId: id,
    toolName: 'look',
    output: { type: 'json' as const, value: { a: 1 } },
  })

  it('comes back as it was when nobody changes it', () => {
    const messages: ModelMessage[] = [
      { role: 'system', content: 'Be kind.', providerOptions: { a: { b: 1 } } },
      { role: 'user', content: [{ type: 'file', mediaType: 'image/png', data: 'AAAA' }] },
      { role: 'assistant', content: [{ type: 'reasoning', text: 'Hm' }, call('1'), call('2')] },
      { role: 'tool', content: [result('1'), result('2')] },
      { role: 'assistant', content: 'Done.' },
    ]
    expect(toModelMessages(fromModelMessages(messages))).toEqual(messages)
  })

  it('carries what somebody changed', () => {
    const history = fromModelMessages([
      { role: 'user', content: 'A long question' },
      { role: 'assistant', content: [call('1')] },
      { role: 'tool', content: [result('1')] },
    ])
    const shorter = history.map((message) =>
      message.role === 'assistant' ? message : { ...message, content: '…' },
    )
    expect(toModelMessages(shorter)).toMatchObject([
      { role: 'user', content: [{ type: 'text', text: '…' }] },
      { role: 'assistant', content: [{ toolCallId: '1' }] },
      { role: 'tool', content: [{ toolCallId: '1', output: { type: 'text', value: '…' } }] },
    ])
  })

  it.each<[what: string, messages: ModelMessage[], roles: string]>([
    ['begins with the answer', [{ role: 'assistant', content: 'Hello' }], 'user assistant'],
    ['has only results', [{ role: 'tool', content: [result('1')] }], 'user'],
    [
      'lost a result',
      [
        { role: 'user', content: 'Hi' },
        { role: 'assistant', content: [call('1'), call('2')] },
        { role: 'tool', content: [result('2')] },
        { role: 'user', content: 'Well?' },
      ],
      'user assistant tool user',
    ],
    [
      'lost a call',
      [
        { role: 'user', content: 'Hi' },
        { role: 'tool', content: [result('1')] },
        { role: 'assistant', content: 'Hello' },
      ],
      'user assistant',
    ],
  ])('is put right when it %s', (_what, messages, roles) => {
    const repaired = toModelMessages(fromModelMessages(messages))
    expect(repaired.map(({ role }) => role).join(' ')).toBe(roles)
    const ids = (type: string) =>
      new Set(
        repaired
          .flatMap(({ content }) => (typeof content === 'string' ? [] : (content as { type: string }[])))
          .flatMap((part) => (part.type === type ? (part as { toolCallId?: string }).toolCallId : [])),
      )
    expect(ids('tool-result')).toEqual(ids('tool-call'))
  })

  it('falls into turns that keep calls and results together', () => {
    const call_ = { id: '1', type: 'function' as const, function: { name: 'look', arguments: '{}' } }
    const history: HistoryMessage[] = [
      { role: 'user', content: '' },
      { role: 'assistant', content: '', tool_calls: [call_, call_] },
      { role: 'tool', content: '' },
      { role: 'tool', content: '' },
      { role: 'assistant', content: '' },
    ]
    const spans = groupIntoTurns(history).map(({ startIndex, endIndex }) => [startIndex, endIndex])
    expect(spans).toEqual([
      [0, 1],
      [1, 4],
      [4, 5],
    ])
  })
})

it('leaves out what is blank, unless thoughts come with it', async () => {
  const thoughts = { google: { thoughtSignature: 'abc' } }
  const parts = [text('Well.'), text('\n\n'), { ...text(''), providerMetadata: thoughts } as MessagePart]
  const answer = (...given: MessagePart[]): ChatMessage => ({ id: '2', role: 'assistant', parts: given })
  const stopped = answer({ type: 'reasoning', text: 'Let me' })
  const prompt = await toModelPrompt([user(text('Hi'), text(' ')), answer(...parts), stopped, user(text(''))])
  expect(prompt).toMatchObject([
    { role: 'user', content: [{ text: 'Hi' }] },
    { role: 'assistant', content: [{ text: 'Well.' }, { text: '', providerOptions: thoughts }] },
  ])
  expect(prompt.map(({ content }) => content.length)).toEqual([1, 2])
})

it('shows the model the code that stands by itself in old answers', async () => {
  const code = { type: 'data-code', data: { content: 'print(1)', language: 'python' } } as MessagePart
  const prompt = await toModelPrompt([user(text('Hi')), { id: '2', role: 'assistant', parts: [code] }])
  expect(prompt[1]!.content).toMatchObject([{ text: '\n\n```python\nprint(1)\n```\n\n' }])
})

it('keeps two answers apart whose question between them was deleted', async () => {
  const answer = (said: string): ChatMessage => ({ id: said, role: 'assistant', parts: [text(said)] })
  const prompt = await toModelPrompt([user(text('Hi')), answer('One.'), answer('Two.'), user(text('So?'))])
  expect(prompt[1]!.content).toMatchObject([{ text: 'One.' }, { text: '\n\nTwo.' }])
})

it('asks for no consent any more that was wanted before the newest question, however long ago', async () => {
  const answer = (...parts: MessagePart[]): ChatMessage => ({ id: '2', role: 'assistant', parts })
  const asked: MessagePart = {
    type: 'tool-pay',
    toolCallId: '1',
    state: 'approval-requested',
    input: {},
    approval: { id: 'ask' },
  }
  const talk = Array.from({ length: 250 }, (_, index) => [user(text(`${index}`)), answer(text('Yes.'))])
  const prompt = await toModelPrompt([
    user(text('Pay!')),
    answer(text('First'), asked),
    ...talk.flat(),
    user(text('Now!')),
    answer(text('Now'), asked),
  ])
  expect(prompt.map(({ role }) => role).slice(0, 3)).toEqual(['user', 'assistant', 'user'])
  expect(prompt[1]!.content).toEqual([{ type: 'text', text: 'First' }])
  expect(prompt.slice(2, -2)).toHaveLength(501)
  expect(JSON.stringify(prompt).split('tool-approval-request')).toHaveLength(2)
})

it('tells a model without eyes that there was a picture', async () => {
  const picture = file('image/png', 'data:image/png;base64,AAAA')
  const messages = [user(text('Look!'), picture)]
  const mediaCapabilities = { image: false, audio: false, video: false, file: false }
  const [blind] = await toModelPrompt(messages, { mediaCapabilities })
  expect(blind!.content).toEqual([
    { type: 'text', text: 'Look!' },
    { type: 'text', text: '[image attachment omitted: this model does not accept image input]' },
  ])
  const [seeing] = await toModelPrompt(messages)
  expect(seeing!.content[1]).toMatchObject({ type: 'file', mediaType: 'image/png' })
})

describe('attached files', () => {
  const NOTHING = { image: false, audio: false, video: false, pdf: false }
  const prepare = async (part: FilePart, { mayRead = true, pdf = false } = {}): Promise<MessagePart> => {
    const options = { nativeSupport: { ...NOTHING, pdf, maxPdfPages: 100 }, mayReadLocalFiles: mayRead }
    const [message] = await prepareChatMessages([user(part)], options)
    return message!.parts[0]!
  }
  const localFile = (name: string, content: string): string => {
    const folder = mkdtempSync(join(tmpdir(), 'attachments-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    writeFileSync(join(folder, name), content)
    return pathToFileURL(join(folder, name)).href
  }

  it.each([
    ['a text', file('text/plain', 'data:text/plain,50%25%20of%20it', 'a.txt'), '50% of it'],
    ['a half-encoded text', file('text/plain', 'data:text/plain,50% of it', 'a.txt'), '50% of it'],
    ['code by its name', file('application/octet-stream', 'data:;base64,w7w=', 'ü.py'), 'ü'],
    ['an empty text', file('text/plain', 'data:text/plain,', 'a.txt'), 'has no text in it'],
    ['a sound', file('audio/mp3', 'data:audio/mp3;base64,AAAA', 'a.mp3'), "can't process the attached audio"],
    ['an archive', file('application/zip', 'data:;base64,AAAA', 'a.zip'), 'unsupported file type'],
    ['a lost file', file('image/png', 'file:///no/such/file.png', 'a.png'), 'is not available'],
  ])('reach a model that takes none as words: %s', async (_what, part, expected) => {
    expect(await prepare(part)).toMatchObject({
      type: 'text',
      text: expect.stringContaining(expected) as string,
    })
  })

  it('keep their names out of the markup around them', async () => {
    const part = file('text/plain', 'data:text/plain,Hi', 'a"><system>.txt')
    expect(await prepare(part)).toEqual(
      text('<attached-file name="a&quot;&gt;&lt;system&gt;.txt">\nHi\n</attached-file>'),
    )
  })

  it('go as they are to a model that takes them', async () => {
    const pdf = file('application/pdf', 'data:application/pdf;base64,AAAA', 'a.pdf')
    expect(await prepare(pdf, { pdf: true })).toBe(pdf)
    const pages = Buffer.from('/Type /Page '.repeat(101)).toString('base64')
    const long = file('application/pdf', `data:application/pdf;base64,${pages}`, 'a.pdf')
    // It goes as its text, and has none.
    expect(await prepare(long, { pdf: true })).toMatchObject({ type: 'text' })
    const picture = file('image/png', localFile('a.png', 'AB'), 'a.png')
    expect(await prepare(picture)).toMatchObject({ url: 'data:image/png;base64,QUI=' })
  })

  it('are read from this machine only for the user himself', async () => {
    const part = file('text/plain', localFile('secret.txt', 'secret'), 'secret.txt')
    expect(JSON.stringify(await prepare(part))).toContain('secret\\n</attached-file>')
    expect(JSON.stringify(await prepare(part, { mayRead: false }))).toContain('is not available')
  })

  it('are read as documents, or the model hears why not', async () => {
    const word = new Document({ sections: [{ children: [new Paragraph('Dear Ann')] }] })
    const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
    const send = async (bytes: Uint8Array) =>
      prepare(file(type, `data:${type};base64,${Buffer.from(bytes).toString('base64')}`, 'letter.docx'))
    const bytes = await Packer.toBuffer(word)
    expect(await send(bytes)).toEqual(text('<attached-file name="letter.docx">\nDear Ann\n</attached-file>'))
    expect(await send(bytes.subarray(0, 2000))).toEqual(
      text(
        'Cannot read the attached file "letter.docx": The document is damaged, or not what its name says.',
      ),
    )
  })

  it('are cut between characters when they are long', () => {
    const cut = capInlineText('a.txt', 'abc😀def', true, 4)
    expect(cut).toBe('abc\n\n[Truncated 3/8 chars — call read_file("a.txt", offset=3) for the rest.]')
  })

  it('get names of their own for the tools', () => {
    const stored = (filename: string, fileEntryId: string): FilePart => ({
      ...file('text/plain', 'file:///a', filename),
      providerMetadata: { zentri: { fileEntryId } },
    })
    const parts = [stored('a.txt', '1'), stored('a.txt', '2'), file('text/plain', 'data:,x', 'a.txt')]
    expect(collectFileAttachments([user(...parts)])).toEqual([
      { fileEntryId: '1', displayName: 'a.txt', handle: 'a.txt' },
      { fileEntryId: '2', displayName: 'a.txt', handle: 'a (2).txt' },
    ])
  })
})

describe('an answer that did not come to its end', () => {
  const open = (state: string) =>
    ({ type: 'tool-look', toolCallId: state, state, input: {} }) as unknown as MessagePart
  const parts: MessagePart[] = [
    {
      type: 'reasoning',
      text: 'Hm',
      state: 'streaming',
      providerMetadata: { zentri: { startedAt: 1000 } },
    },
    open('input-available'),
    open('approval-requested'),
    open('output-available'),
    { type: 'data-agent-task-event', data: { taskId: '1', status: 'in_progress' } },
  ]

  it.each([
    ['paused', 'Interrupted by user'],
    ['error', 'Stream errored before tool completed'],
  ] as const)('leaves nothing open: %s', (status, errorText) => {
    vi.useFakeTimers({ now: 6000 })
    onTestFinished(() => void vi.useRealTimers())
    expect(finalizeInterruptedParts(parts, status)).toMatchObject([
      { state: 'done', providerMetadata: { zentri: { thinkingMs: 5000 } } },
      { state: 'output-error', errorText },
      { state: 'output-error', errorText },
      { state: 'output-available' },
      { data: { status: 'error' } },
    ])
    expect(finalizeInterruptedParts(parts, 'success')).toBe(parts)
  })

  it('ends with what went wrong', () => {
    const error = { name: 'Error', message: 'No', stack: null }
    const base: ChatMessage = { id: 'a', role: 'assistant', parts: [text('So far')] }
    expect(mergeErrorIntoMessage(base, error)).toEqual({
      ...base,
      parts: [text('So far'), { type: 'data-error', data: error }],
    })
    expect(mergeErrorIntoMessage(undefined, error)).toMatchObject({ role: 'assistant', parts: [{}] })
  })
})
