import { appendFileSync, globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { tool } from 'ai'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { z } from 'zod'

import type { MessagePart, ToolPart } from '@shared/data/message'
import { parseUniqueModelId } from '@shared/data/model'
import { testStreams } from '@tests/support/testStreams'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { providerService } from '../../data/provider/ProviderService'
import { topicService } from '../../data/topic/TopicService'
import { registry } from '../tools/ToolRegistry'
import { AnswerJournal } from './AnswerJournal'
import { MESSAGE_JOURNALS } from './MessageServiceBackend'
import { nullStreamListener, type StreamListener } from './StreamListener'

/** A first answer waits for the model SDK to load. */
const until = (check: () => unknown, interval = 20) => vi.waitFor(check, { interval })

/** An answer of which no more than ten words ever come. */
const unfinished = { text: 'word '.repeat(100), hold: { after: 10, until: new Promise(() => {}) } }

const textOf = (parts: readonly MessagePart[] = []): string =>
  parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('')

const DIALECTS = [
  ['openai-chat-completions', undefined, 'gpt-4o'],
  ['openai-responses', 'openai', 'gpt-5'],
  ['anthropic-messages', 'anthropic', 'claude-sonnet-4-5'],
  ['google-generate-content', 'google', 'gemini-2.5-pro'],
  ['ollama-chat', 'ollama', 'qwen3:8b'],
] as const

describe('a message', () => {
  it.each(DIALECTS)('is answered, live and stored, over %s', async (endpoint, family, modelId) => {
    const { addModel, addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic(addModel(modelId, endpoint, family))
    server.next({ reasoning: 'Hm.', text: 'Good morning' })
    const { mode, reservedMessages, placeholderIds, userMessageId } = await window.say(topicId, 'Hello')
    expect(mode).toBe('started')
    expect(reservedMessages).toMatchObject([
      { id: userMessageId, role: 'user', parts: [{ text: 'Hello' }] },
      { id: placeholderIds![0], role: 'assistant', parts: [], metadata: { status: 'pending' } },
    ])
    await untilStatus(topicId, 'done')
    const chunks = window.payloadsOf('ai.stream.chunk')
    expect(chunks.map(({ seq }) => seq)).toEqual(chunks.map((_, index) => index + 1))
    expect(window.payloadsOf('ai.stream.done')).toMatchObject([{ status: 'success', isTopicDone: true }])
    expect(readPath(topicId)).toMatchObject([
      { role: 'user', status: 'success' },
      {
        id: placeholderIds![0],
        status: 'success',
        data: {
          parts: [
            { type: 'step-start' },
            {
              type: 'reasoning',
              text: 'Hm.',
              providerMetadata: { zentri: { thinkingMs: expect.any(Number) as number } },
            },
            { type: 'text', text: 'Good morning' },
          ],
        },
        stats: { requestCount: 1, contextTokens: expect.any(Number) as number },
      },
    ])
  })

  it('has the same text wherever a window joins, as 2,000 pieces stream', async () => {
    const { addTopic, server, window, openWindow, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    const text = Array.from({ length: 2000 }, (_, index) => `${index} `)
    const allFollow = Promise.withResolvers<void>()
    server.next({ reasoning: ['a', 'b'], text, pace: 0.5, hold: { after: 1990, until: allFollow.promise } })
    await window.say(topicId, 'Count!')
    const windows = [window, openWindow()]
    const turns = [window.follow(topicId)]
    for (let count = 0; count < 10; count += 1) {
      await until(
        () => expect(windows[0]!.payloadsOf('ai.stream.chunk').length).toBeGreaterThan(count * 150),
        0,
      )
      turns.push(windows[count % 2]!.follow(topicId))
    }
    // The window that asked closes, and the answer goes on.
    window.window.destroy()
    turns.push(openWindow().follow(topicId))
    expect(await Promise.all(turns.map((turn) => turn.isAttached))).not.toContain(false)
    allFollow.resolve()
    await untilStatus(topicId, 'done')
    const [, answer] = readPath(topicId)
    expect(textOf(answer!.data.parts)).toBe(text.join(''))
    for (const turn of turns.filter((other) => !other.isCutOff))
      expect(turn.readParts(answer!.modelId!)).toEqual(answer!.data.parts)
  })

  it('is answered after the running answer, which it knows', async () => {
    const { addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    const allAsked = Promise.withResolvers<void>()
    server.next({ text: 'One two three', hold: { after: 1, until: allAsked.promise } }, 'Second', 'Third')
    await window.say(topicId, 'First?')
    const { mode, reservedMessages: [second] = [] } = await window.say(topicId, 'Second?')
    expect(mode).toBe('injected')
    await window.say(topicId, 'Third?', { parentAnchorId: second!.id })
    allAsked.resolve()
    await until(() => expect(server.requests).toHaveLength(3))
    await untilStatus(topicId, 'done')
    expect(readPath(topicId).map(({ data }) => textOf(data.parts))).toEqual([
      'First?',
      'One two three',
      'Second?',
      'Second',
      'Third?',
      'Third',
    ])
    const prompt = JSON.stringify(server.requests[2]!.body)
    expect(prompt).toMatch(/First\?.*One two three.*Second\?.*Second.*Third\?/)
    // Only the last end is the end.
    expect(window.payloadsOf('ai.stream.done').map(({ isTopicDone }) => isTopicDone)).toEqual([
      false,
      false,
      true,
    ])
  })

  it('that follows at once builds on the stored answer', async () => {
    const { addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    await window.say(topicId, 'First?')
    await until(() => expect(window.payloadsOf('ai.stream.done')).toHaveLength(1), 0)
    await window.say(topicId, 'Second?')
    await untilStatus(topicId, 'done')
    await until(() => expect(readPath(topicId)).toHaveLength(4))
    expect(JSON.stringify(server.requests[1]!.body)).toContain('Good morning')
  })

  it('that cannot be answered leaves nothing waiting', async () => {
    const { addTopic, manager, window, readPath } = await testStreams()
    const topicId = addTopic()
    vi.spyOn(manager, 'send').mockImplementationOnce(() => {
      throw new Error('raced')
    })
    await expect(window.say(topicId, 'Hello')).rejects.toMatchObject({
      code: 'AI_REQUEST_FAILED',
      message: 'raced',
    })
    const [, answer] = readPath(topicId)
    expect(answer).toMatchObject({ status: 'error', data: { parts: [{ data: { message: 'raced' } }] } })
  })

  it('starts a branch where the user has reserved one, and knows nothing from before a context boundary', async () => {
    const { addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    const { placeholderIds } = await window.say(topicId, 'Old')
    await untilStatus(topicId, 'done')
    messageService.create(topicId, {
      role: 'user',
      status: 'success',
      data: { parts: [{ type: 'data-clear', data: {} }] },
    })
    await window.say(topicId, 'New')
    await until(() => expect(server.requests).toHaveLength(2))
    await untilStatus(topicId, 'done')
    expect(JSON.stringify(server.requests[1]!.body)).not.toContain('Old')

    const { id } = messageService.reserveBranch(placeholderIds![0]!)
    const { userMessageId } = await window.say(topicId, 'Branch')
    expect(userMessageId).toBe(id)
    await untilStatus(topicId, 'done')
    expect(readPath(topicId).map(({ data }) => textOf(data.parts))).toEqual([
      'Old',
      'Good morning',
      'Branch',
      expect.anything(),
    ])
  })
})

it('answers an old question again, beside its first answer', async () => {
  const { addModel, addTopic, window, readPath, untilStatus } = await testStreams()
  const topicId = addTopic()
  const { userMessageId, placeholderIds: [first] = [] } = await window.say(topicId, 'Hello')
  await untilStatus(topicId, 'done')
  const mentionedModelIds = [addModel('gpt-5')]
  const askAgain = (parentAnchorId?: string) =>
    window.ask('ai.stream.open', {
      topicId,
      trigger: 'regenerate-message',
      mentionedModelIds,
      parentAnchorId,
    })
  await expect(askAgain(first)).rejects.toMatchObject({
    message: "'regenerate-message' anchor must be a user message",
  })
  await askAgain(userMessageId)
  await until(() =>
    expect(readPath(topicId)[1]).toMatchObject({ status: 'success', modelId: 'my-gpt-5::gpt-5' }),
  )
  const [question, second] = readPath(topicId)
  expect(question!.id).toBe(userMessageId)
  expect(second!.siblingsGroupId).toBe(messageService.getById(first!).siblingsGroupId)
})

it('tells a listener that comes late all that was said', async () => {
  const { addTopic, manager, server, window, untilStatus } = await testStreams()
  const topicId = addTopic()
  const text = 'word '.repeat(50)
  const hasCome = Promise.withResolvers<void>()
  server.next({ text, hold: { after: 25, until: hasCome.promise } })
  await window.say(topicId, 'Talk!')
  await until(() => expect(window.payloadsOf('ai.stream.chunk').length).toBeGreaterThan(25))
  let heard = ''
  const listener: StreamListener = {
    ...nullStreamListener,
    id: 'channel:test',
    onChunk: (chunk) => (heard += chunk.type === 'text-delta' ? chunk.delta : ''),
  }
  expect(manager.addListener(topicId, listener)).toBe(true)
  expect(heard).toContain('word word')
  for (let count = 0; count < 2; count += 1) await window.ask('ai.stream.attach', { topicId })
  expect(manager.inspect(topicId)).toMatchObject({
    status: 'streaming',
    listenerIds: [/^window:/, /^persistence:/, 'channel:test'].map(
      (id) => expect.stringMatching(id) as string,
    ),
    // All words are one piece now.
    executions: [{ bufferedChunkCount: 4 }],
  })
  hasCome.resolve()
  await untilStatus(topicId, 'done')
  expect(heard).toBe(text)
})

it('says so when an answer cannot be stored', async () => {
  const { addTopic, window, readPath } = await testStreams()
  const topicId = addTopic()
  vi.spyOn(messageService, 'finalizeAssistantMessage').mockImplementationOnce(() => {
    throw new Error('The disk is full')
  })
  await window.say(topicId, 'Hello')
  await until(() =>
    expect(window.payloadsOf('ai.stream.error')).toMatchObject([
      { error: { message: 'The disk is full' }, isTopicDone: true },
    ]),
  )
  expect(readPath(topicId)[1]!.status).toBe('error')
})

it('is stored as soon as a full disk has room again', async () => {
  const { app, addTopic, server, window, readPath } = await testStreams()
  const topicId = addTopic()
  const text = 'word '.repeat(3000)
  server.next({ text, pace: 0.2 })
  await window.say(topicId, 'Talk!')
  const client = app.get('DbService').getDb().$client
  client.pragma('max_page_count = 1')
  await until(() =>
    expect(window.payloadsOf('ai.stream.error')).toMatchObject([
      { error: { message: 'database or disk is full' } },
    ]),
  )
  client.pragma('max_page_count = 1000000')
  await until(() => expect(readPath(topicId)[1]).toMatchObject({ status: 'success' }))
  expect(textOf(readPath(topicId)[1]!.data.parts)).toBe(text)
})

describe('two models', () => {
  it('answer side by side, and one may fail', async () => {
    const { addModel, addTopic, server, window, readPath, untilStatus } = await testStreams()
    const good = addModel('gpt-4o')
    const bad = addModel('gpt-5')
    const topicId = addTopic(good)
    const hasFailed = Promise.withResolvers<void>()
    server.reply = ({ body }) =>
      JSON.stringify(body).includes('gpt-5')
        ? { refuse: { status: 400 } }
        : { text: 'Fine, thanks', hold: { after: 1, until: hasFailed.promise } }
    const { executionIds, placeholderIds } = await window.say(topicId, 'How are you?', {
      mentionedModelIds: [good, bad],
    })
    expect(executionIds).toEqual([good, bad])
    await until(() => expect(window.payloadsOf('ai.stream.error')).toHaveLength(1))
    hasFailed.resolve()
    await untilStatus(topicId, 'error')
    const [fine, failed] = placeholderIds!.map((id) => messageService.getById(id))
    expect(fine).toMatchObject({ status: 'success', modelId: good })
    expect(failed).toMatchObject({
      status: 'error',
      data: { parts: [{ type: 'data-error', data: { statusCode: 400 } }] },
    })
    expect(fine!.siblingsGroupId).toBe(failed!.siblingsGroupId)
    expect(window.payloadsOf('ai.stream.error')).toMatchObject([{ executionId: bad, isTopicDone: false }])
    expect(window.payloadsOf('ai.stream.done')).toMatchObject([{ executionId: good, isTopicDone: true }])
    expect(readPath(topicId).every(({ status }) => status !== 'pending')).toBe(true)
  })
})

it('asks every model that was named, also when the question had to wait', async () => {
  const { addModel, addTopic, server, window, untilStatus } = await testStreams()
  const models = [addModel('gpt-4o'), addModel('gpt-5')]
  const topicId = addTopic(models[0])
  const isAsked = Promise.withResolvers<void>()
  server.next({ text: 'One two', hold: { after: 1, until: isAsked.promise } })
  await window.say(topicId, 'First?')
  await window.say(topicId, 'Second?', { mentionedModelIds: models })
  isAsked.resolve()
  await until(() => expect(server.requests).toHaveLength(3))
  await untilStatus(topicId, 'done')
  expect(server.requests.slice(1).map(({ call }) => call!.model)).toEqual(['gpt-4o', 'gpt-5'])
})

it('ends a one-time answer when nobody listens any more', async () => {
  const { addModel, manager, server } = await testStreams()
  server.next(unfinished)
  const hasBegun = Promise.withResolvers<void>()
  const listener: StreamListener = {
    ...nullStreamListener,
    onChunk: ({ type }) => type === 'text-delta' && hasBegun.resolve(),
  }
  manager.streamPrompt({ streamId: 'once', uniqueModelId: addModel(), prompt: 'Count!', listener })
  await hasBegun.promise
  manager.removeListener('once', listener.id)
  await until(() => expect(server.requests[0]!.isCutOff).toBe(true))
})

it('ends a short answer with its window, also while the service is still silent', async () => {
  const { addModel, server, window } = await testStreams()
  server.next({ silent: true })
  await window.ask('ai.short_answer.open', {
    streamId: 'short-answer:1',
    messages: [{ id: '1', role: 'user', parts: [{ type: 'text', text: 'Why?' }] }],
    uniqueModelId: addModel(),
  })
  await until(() => expect(server.requests).toHaveLength(1))
  window.window.destroy()
  await until(() => expect(server.requests[0]!.isCutOff).toBe(true))
})

describe('stop', () => {
  it.each([
    ['a slow answer', unfinished, 'word '.repeat(10)],
    ['a silent server', { silent: true }, ''],
  ])('ends %s without waiting for it and keeps what was said', async (_name, reply, said) => {
    const { addTopic, server, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    server.next(reply)
    await window.say(topicId, 'Talk!')
    await until(() => expect(server.requests).toHaveLength(1))
    const words = () =>
      window.payloadsOf('ai.stream.chunk').filter(({ chunk }) => chunk.type === 'text-delta')
    await until(() => expect(words()).toHaveLength(said.length / 5))
    await window.ask('ai.stream.abort', { topicId })
    await untilStatus(topicId, 'aborted')
    expect(window.payloadsOf('ai.stream.done')).toHaveLength(1)
    const [, answer] = readPath(topicId)
    expect(answer!.status).toBe('paused')
    expect(textOf(answer!.data.parts)).toBe(said)
    expect(JSON.stringify(answer!.data)).not.toContain('streaming')
  })

  it('works before the first word, too', async () => {
    const { addTopic, window, readPath, untilStatus } = await testStreams()
    const topicId = addTopic()
    await window.say(topicId, 'Talk!')
    await window.ask('ai.stream.abort', { topicId })
    await untilStatus(topicId, 'aborted')
    expect(readPath(topicId)[1]).toMatchObject({ status: 'paused', data: { parts: [] } })
  })
})

describe('a tool that needs consent', () => {
  function registerPay(): number[] {
    const payments: number[] = []
    registry.register({
      name: 'pay',
      namespace: 'test',
      description: 'Pays',
      defer: 'never',
      applies: () => true,
      tool: tool({
        inputSchema: z.object({ amount: z.number() }),
        needsApproval: true,
        execute: ({ amount }) => `paid ${payments.push(amount)}`,
      }),
    })
    onTestFinished(() => void registry.deregister('pay'))
    return payments
  }

  async function askToPay(toolCalls = [{ name: 'pay', input: { amount: 3 } }]) {
    const all = await testStreams()
    const { addTopic, server, window, readPath, untilStatus } = all
    const payments = registerPay()
    const topicId = addTopic()
    server.next({ text: 'I shall pay.', toolCalls }, 'It is paid.')
    await window.say(topicId, 'Pay!')
    const { awaitingApprovalAnchors } = await untilStatus(topicId, 'awaiting-approval')
    const anchorId = awaitingApprovalAnchors[0]!.anchorMessageId
    const readCalls = () =>
      readPath(topicId)[1]!.data.parts.filter(({ type }) => type === 'tool-pay') as ToolPart[]
    const readCall = () => readCalls()[0]!
    const respond = (approved: boolean, index = 0) =>
      window.ask('ai.tool.respond_approval', {
        approvalId: readCalls()[index]!.approval!.id,
        approved,
        topicId,
        anchorId,
      })
    return { ...all, topicId, payments, readCall, readCalls, respond }
  }

  it('runs once, however often the user says yes', async () => {
    const { window, topicId, payments, readCall, respond, readPath, untilStatus } = await askToPay()
    expect(readCall().state).toBe('approval-requested')
    const answers = await Promise.all([respond(true), respond(true)])
    expect(answers).toEqual([{ ok: true }, { ok: true }])
    const turn = window.follow(topicId)
    await untilStatus(topicId, 'done')
    expect(await respond(true)).toEqual({ ok: true })
    expect(payments).toEqual([3])
    expect(readCall()).toMatchObject({ state: 'output-available', output: 'paid 1' })
    const [, answer] = readPath(topicId)
    expect(textOf(answer!.data.parts)).toBe('I shall pay.It is paid.')
    expect(turn.readParts(answer!.modelId!)).toEqual(answer!.data.parts)
    const waits = answer!.stats!.runtimeTiming!.spans.filter(({ kind }) => kind === 'approval-wait')
    expect(waits).toEqual([expect.objectContaining({ completedAt: expect.any(Number) as number })])
  })

  it('waits until the user has decided on every call of the answer', async () => {
    const calls = [3, 4].map((amount) => ({ name: 'pay', input: { amount } }))
    const { payments, respond, readCalls, untilStatus, topicId } = await askToPay(calls)
    expect(await respond(true, 0)).toEqual({ ok: true })
    expect(payments).toEqual([])
    expect(await respond(false, 1)).toEqual({ ok: true })
    await untilStatus(topicId, 'done')
    expect(payments).toEqual([3])
    expect(readCalls().map(({ state }) => state)).toEqual(['output-available', 'output-denied'])
  })

  it('is asked for again when the turn cannot go on', async () => {
    const { manager, server, payments, readCall, respond, untilStatus, topicId, readPath } = await askToPay()
    const moveService = (baseUrl: string) => {
      const [providerId] = readPath(topicId)[1]!.modelId!.split('::') as [string]
      providerService.update(providerId, { endpointConfigs: { 'openai-chat-completions': { baseUrl } } })
    }
    const hold = manager.pause('restore')
    expect(await respond(true)).toEqual({ ok: false })
    hold.dispose()
    expect(readCall().state).toBe('approval-requested')

    moveService('')
    expect(await respond(true)).toEqual({ ok: true })
    await untilStatus(topicId, 'error')
    expect(readCall().state).toBe('approval-requested')

    moveService(server.url)
    await respond(true)
    await untilStatus(topicId, 'done')
    expect(payments).toEqual([3])
  })

  it('is carried out for each of two models, whenever the user decides', async () => {
    const { addModel, addTopic, server, window, untilStatus } = await testStreams()
    const payments = registerPay()
    const models = [addModel('gpt-4o'), addModel('gpt-5')]
    const topicId = addTopic(models[0])
    const call = { name: 'pay', input: { amount: 3 } }
    const isDecided = Promise.withResolvers<void>()
    server.next(
      { toolCalls: [call] },
      { toolCalls: [call] },
      { text: 'One two', hold: { after: 1, until: isDecided.promise } },
      'Three',
    )
    const { placeholderIds = [] } = await window.say(topicId, 'Pay!', { mentionedModelIds: models })
    await untilStatus(topicId, 'awaiting-approval')
    const decide = (anchorId: string) => {
      const [part] = messageService.getById(anchorId).data.parts.filter(({ type }) => type === 'tool-pay')
      const approvalId = (part as ToolPart).approval!.id
      return window.ask('ai.tool.respond_approval', { approvalId, approved: true, topicId, anchorId })
    }
    const [first, second] = placeholderIds as [string, string]
    expect(await decide(first)).toEqual({ ok: true })
    const { awaitingApprovalAnchors } = await untilStatus(topicId, 'streaming')
    expect(awaitingApprovalAnchors).toMatchObject([{ anchorMessageId: second }])
    expect(await decide(second)).toEqual({ ok: true })
    expect((await untilStatus(topicId, 'streaming')).awaitingApprovalAnchors).toEqual([])
    expect(payments).toHaveLength(1)
    isDecided.resolve()
    await until(() => expect(payments).toHaveLength(2))
    await untilStatus(topicId, 'done')
    expect(textOf(messageService.getById(second).data.parts)).toBe('Three')
  })

  it('does not run when the user ends the turn instead', async () => {
    const { window, topicId, payments, readCall, readPath, untilStatus } = await askToPay()
    await window.ask('ai.stream.abort', { topicId })
    await untilStatus(topicId, 'aborted')
    expect(readCall()).toMatchObject({ state: 'output-denied', approval: { approved: false } })
    await window.say(topicId, 'Well?')
    await untilStatus(topicId, 'done')
    expect(readPath(topicId)).toHaveLength(4)
    expect(payments).toEqual([])
  })
})

describe('a failure', () => {
  const KEY = 'a-key-that-nobody-may-see'
  const PASS = 'open-sesame'

  it('of the key reaches the reader, without the key and what other headers hold', async () => {
    const { app, addModel, addTopic, server, window, readPath, untilStatus } = await testStreams({
      keys: ['other'],
    })
    loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
    const modelId = addModel('gpt-4o', 'openai-chat-completions', undefined, KEY)
    const providerSettings = { extraHeaders: { 'X-Team-Pass': PASS } }
    providerService.update(parseUniqueModelId(modelId as never).providerId, { providerSettings })
    const topicId = addTopic(modelId)
    const coded = Buffer.from(KEY).toString('base64')
    server.next({
      refuse: { status: 401, message: `Incorrect API key provided: ${KEY} (${coded}), ${PASS}` },
    })
    await window.say(topicId, 'Hello')
    await untilStatus(topicId, 'error')
    const [, answer] = readPath(topicId)
    const [event] = window.payloadsOf('ai.stream.error')
    expect(answer).toMatchObject({
      status: 'error',
      data: { parts: [{ type: 'data-error', data: { statusCode: 401 } }] },
    })
    expect(event).toMatchObject({ isTopicDone: true, error: { statusCode: 401 } })
    loggerService.finish()
    const log = globSync(join(app.folder, '*.log')).map((file) => readFileSync(file, 'utf8'))
    expect(log.join('')).toContain('Execution loop error')
    expect(server.requests[0]!.headers['x-team-pass']).toBe(PASS)
    for (const secret of [KEY, coded, PASS]) {
      expect(JSON.stringify([log, answer, event])).not.toContain(secret)
    }
  })

  it('of a service that falls silent comes when its time is up, and keeps what was said', async () => {
    const { addModel, manager, server } = await testStreams()
    server.next({ text: 'One two three', breakOff: { after: 2, by: 'silence' } })
    const hasSpoken = Promise.withResolvers<void>()
    const ended = Promise.withResolvers<unknown>()
    const listener: StreamListener = {
      id: 'test',
      onChunk: (chunk) => {
        if (chunk.type === 'text-delta' && chunk.delta === 'two ') hasSpoken.resolve()
      },
      onDone: ended.reject,
      onPaused: ended.resolve,
      onError: ended.reject,
      isAlive: () => true,
    }
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    manager.streamPrompt({
      streamId: 'once',
      uniqueModelId: addModel(),
      prompt: 'Count!',
      listener,
      idleTimeoutMs: 300,
    })
    await Promise.race([hasSpoken.promise, ended.promise])
    vi.advanceTimersByTime(300)
    expect(await ended.promise).toMatchObject({
      status: 'paused',
      error: { name: 'TimeoutError', message: 'Stream idle timeout exceeded' },
      finalMessage: { parts: [{}, { type: 'text', text: 'One two ' }] },
    })
  })
})

it('marks what a crash left behind as failed, before anybody writes again', async () => {
  const { app, addTopic, window, readPath, untilStatus } = await testStreams()
  const topicId = addTopic()
  const parts: MessagePart[] = [
    { type: 'text', text: 'As far as it came' },
    { type: 'tool-pay', toolCallId: '1', state: 'input-available', input: {} },
  ]
  messageService.create(topicId, { role: 'assistant', status: 'pending', data: { parts } })
  await app.restart()
  const [answer] = readPath(topicId)
  expect(answer).toMatchObject({ status: 'error', data: { parts: [parts[0], { state: 'output-error' }] } })
  await window.say(topicId, 'Go on')
  await untilStatus(topicId, 'done')
})

it('knows after a crash what was said until shortly before', async () => {
  const { app, addTopic, window, readPath, untilStatus } = await testStreams()
  const topicId = addTopic()
  const begun: MessagePart[] = [{ type: 'text', text: 'As the database has it' }]
  const { id: messageId } = messageService.create(topicId, {
    role: 'assistant',
    status: 'pending',
    data: { parts: begun },
  })
  const journal = new AnswerJournal({ kind: MESSAGE_JOURNALS, messageId })
  const folder = application.getPath('app.database.answers')
  const size = () => globSync(join(folder, '*')).reduce((sum, file) => sum + statSync(file).size, 0)
  journal.add({ type: 'tool-input-available', toolCallId: '1', toolName: 'read', input: {} })
  journal.add({
    type: 'tool-output-available',
    toolCallId: '1',
    output: { text: 'x'.repeat(100), odd: () => 1 },
  })
  const long = Array.from({ length: 100_000 }, (_, index) => index).join()
  journal.add({ type: 'tool-input-available', toolCallId: '2', toolName: 'read', input: {} })
  journal.add({ type: 'tool-output-available', toolCallId: '2', output: { content: [{ text: long }] } })
  const written = () =>
    globSync(join(folder, '*'))
      .map((file) => readFileSync(file, 'latin1'))
      .join()
  await until(() => expect(written()).toContain('xxx'))
  journal.add({ type: 'text-start', id: '0' })
  for (const delta of ['All ', 'of ', 'it.']) journal.add({ type: 'text-delta', id: '0', delta })
  await until(() => expect(written()).toContain('it.'))
  // The program ended in the middle of a write.
  appendFileSync(globSync(join(folder, '*'))[0]!, Buffer.from([200, 0, 0, 0, 1]))

  await app.restart()
  expect(readPath(topicId)[0]).toMatchObject({
    status: 'error',
    data: {
      parts: [
        ...begun,
        { type: 'tool-read', state: 'output-available', output: { text: 'x'.repeat(100) } },
        { type: 'tool-read', state: 'output-available', output: { content: [{ text: long }] } },
        { type: 'text', text: 'All of it.', state: 'done' },
      ],
    },
  })
  expect(size()).toBe(0)
  await window.say(topicId, 'Go on')
  await untilStatus(topicId, 'done')
  expect(size()).toBe(0)
})

it.each([
  ['in the middle of an answer', false],
  ['right after the user has ended an answer', true],
])('keeps what was said when the program quits %s', async (_when, isStopped) => {
  const { app, addTopic, server, window, readPath } = await testStreams()
  const topicId = addTopic()
  server.next(unfinished)
  await window.say(topicId, 'Talk!')
  await until(() => expect(window.payloadsOf('ai.stream.chunk').length).toBeGreaterThanOrEqual(10))
  if (isStopped) await window.ask('ai.stream.abort', { topicId })
  await app.restart()
  expect(readPath(topicId)[1]).toMatchObject({ status: 'paused' })
  expect(textOf(readPath(topicId)[1]!.data.parts)).toContain('word')
})

it('forgets a topic that is deleted in the middle of an answer', async () => {
  const { app, addTopic, server, window, manager } = await testStreams()
  const topicId = addTopic()
  server.next(unfinished)
  await window.say(topicId, 'Talk!')
  const isTalking = () =>
    window.payloadsOf('ai.stream.chunk').some(({ chunk }) => chunk.type === 'text-delta')
  await until(() => expect(isTalking()).toBe(true))
  topicService.delete(topicId)
  expect(manager.hasLiveStream(topicId)).toBe(false)
  await until(() => expect(server.requests[0]!.isCutOff).toBe(true))
  expect(window.payloadsOf('ai.stream.error')).toEqual([])
  expect(app.get('CacheService').getShared(`topic.stream.statuses.${topicId}`)).toBeUndefined()
})

it('asks no further for an answer that is deleted, while another model goes on', async () => {
  const { addModel, addTopic, server, window, untilStatus } = await testStreams()
  const models = [addModel('gpt-4o'), addModel('gpt-4.1')]
  const topicId = addTopic(models[0])
  const isDeleted = Promise.withResolvers<void>()
  const held = { text: 'One two three', hold: { after: 1, until: isDeleted.promise } }
  server.next(held, held)
  const { placeholderIds } = await window.say(topicId, 'Talk!', { mentionedModelIds: models })
  await until(() => expect(server.requests).toHaveLength(2))
  messageService.delete(placeholderIds![0]!)
  await until(() => expect(server.requests.filter(({ isCutOff }) => isCutOff)).toHaveLength(1))
  isDeleted.resolve()
  await untilStatus(topicId, 'done')
  expect(messageService.getById(placeholderIds![1]!)).toMatchObject({ status: 'success' })
})

it('holds back what would write while a backup is restored', async () => {
  const { addTopic, server, window, manager, readPath, untilStatus } = await testStreams()
  const topicId = addTopic()
  const drained = Promise.withResolvers<void>()
  server.next({ text: 'One two three', hold: { after: 1, until: drained.promise } })
  await window.say(topicId, 'First?')
  await window.say(topicId, 'Second?')
  const holds = [manager.pause('restore'), manager.pause()]
  expect(await window.say(topicId, 'Third?')).toEqual({ mode: 'blocked', reason: 'paused' })
  expect(manager.listActiveWork()).toMatchObject([{ id: topicId }])
  expect(await manager.drainInFlight({ timeoutMs: 1 })).toEqual({ stragglerIds: [topicId] })
  drained.resolve()
  expect(await manager.drainInFlight({ timeoutMs: 30_000 })).toEqual({ stragglerIds: [] })
  expect(readPath(topicId)[1]!.status).toBe('success')
  holds[0]!.dispose()
  await delay(50)
  expect(server.requests).toHaveLength(1)
  holds[1]!.dispose()
  await until(() => expect(server.requests).toHaveLength(2))
  await untilStatus(topicId, 'done')
  expect(readPath(topicId)).toHaveLength(4)
})

it('sends a large tool output only when a window asks for it', async () => {
  const { app, addTopic, server, window, readPath, untilStatus } = await testStreams()
  const output = 'x'.repeat(40_000)
  registry.register({
    name: 'read',
    namespace: 'test',
    description: 'Reads',
    defer: 'never',
    applies: () => true,
    tool: tool({ inputSchema: z.object({}), execute: () => output }),
  })
  onTestFinished(() => void registry.deregister('read'))
  const topicId = addTopic()
  const fetched = Promise.withResolvers<string>()
  server.next({ toolCalls: [{ name: 'read', input: {} }] }, () => fetched.promise)
  const { placeholderIds } = await window.say(topicId, 'Read!')
  const findOutput = () =>
    window.payloadsOf('ai.stream.chunk').find(({ chunk }) => chunk.type === 'tool-output-available')
  await until(() => expect(findOutput()).toBeDefined())
  const { toolCallId } = findOutput()!.chunk as { toolCallId: string }
  const address = { topicId, messageId: placeholderIds![0]!, toolCallId }
  expect(findOutput()!.chunk).toMatchObject({ output: { $deferredToolResult: address } })
  expect(readPath(topicId)[1]!.status).toBe('pending')
  expect(await window.ask('ai.tool.get_result', address)).toEqual({ found: true, output })
  fetched.resolve('Read')
  await untilStatus(topicId, 'done')
  await app.restart()
  expect(await window.ask('ai.tool.get_result', address)).toEqual({ found: true, output })
  expect(await window.ask('ai.tool.get_result', { ...address, toolCallId: 'other' })).toEqual({
    found: false,
  })
})
