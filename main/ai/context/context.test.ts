import { randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'

import { jsonSchema, tool } from 'ai'
import { beforeEach, expect, it, onTestFinished } from 'vitest'

import { estimateTokenCount } from '@shared/ai/tokenEstimate'
import { isPersistedToolOutput, type Message, type MessagePart } from '@shared/data/message'
import { AiService } from '@main/ai/AiService'
import { AiStreamManager } from '@main/ai/stream/AiStreamManager'
import { nullStreamListener } from '@main/ai/stream/StreamListener'
import { registry, type ToolEntry } from '@main/ai/tools/ToolRegistry'
import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { messageService } from '@main/data/message/MessageService'
import { modelService } from '@main/data/model/ModelService'
import { PreferenceService } from '@main/data/PreferenceService'
import { providerService } from '@main/data/provider/ProviderService'
import { topicService } from '@main/data/topic/TopicService'
import { FileManager } from '@main/files/FileManager'
import { JobManager } from '@main/services/jobs/JobManager'
import { PowerService } from '@main/services/power/PowerService'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { type ModelServer, startModelServer } from '@tests/modelServer'
import { testApp } from '@tests/support/testApp'

import { resolvePersistedToolOutput } from './persistedOutputs'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  PowerService,
  JobManager,
  FileManager,
  AiService,
  AiStreamManager,
}
const WINDOW = 8000

let server: ModelServer
let topicId: string
beforeEach(async () => {
  const app = await testApp({ services })
  server = await startModelServer()
  const preferences = app.get('PreferenceService')
  await preferences.set('topic.naming.enabled', false)
  await preferences.set('chat.default_model_id', 'mine::gpt-4o')
  providerService.create({
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: server.url } },
  })
  providerService.update('mine', { isEnabled: true })
  modelService.create(modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'gpt-4o' }]))
  modelService.update('mine', 'gpt-4o', { contextWindow: WINDOW })
  topicId = topicService.create({}).id
  return async () => {
    await app.stop()
    await server.stop()
  }
})

/** Says something and waits until the answer is stored. */
async function say(text: string): Promise<Message> {
  const manager = application.get('AiStreamManager')
  const begun = await manager.dispatch(nullStreamListener, {
    topicId,
    trigger: 'submit-message',
    userMessageParts: [{ type: 'text', text }],
  })
  if (begun.mode === 'blocked') throw new Error(begun.reason)
  const read = () => messageService.getById(begun.placeholderIds![0]!)
  await expect.poll(() => read().status).not.toBe('pending')
  return read()
}

function remember(role: 'user' | 'assistant', text: string, ...files: MessagePart[]): Message {
  const { activeNodeId: parentId } = topicService.getById(topicId)
  return messageService.create(topicId, {
    role,
    parentId: parentId ?? undefined,
    data: { parts: [{ type: 'text', text }, ...files] },
    status: 'success',
  })
}

const isSummary = (prompt: string) => prompt.includes('Summarise the conversation above')
const sentMessages = (body: unknown) => (body as { messages: { role: string; content: string }[] }).messages

it.each([
  ['window', {}],
  ['longest prompt', { contextWindow: 10 * WINDOW, maxInputTokens: WINDOW }],
])('goes on with four times as much as the %s, whose summary is written once', async (_, limits) => {
  modelService.update('mine', 'gpt-4o', limits)
  const first = remember('user', 'My cat is called Marmalade. Tell me a story.')
  for (let turn = 0; turn < 40; turn += 1) {
    remember('assistant', `Chapter ${turn}. ${'The cat went on to the next house. '.repeat(95)}`)
    remember('user', `Go on after chapter ${turn}.`)
  }
  remember('assistant', 'The end.')
  server.reply = ({ call, body }) => {
    if (!isSummary(call!.prompt)) return 'Well.'
    return JSON.stringify(body).includes('Marmalade') ? 'The cat is Marmalade.' : 'There is a cat.'
  }
  for (let turn = 0; turn < 5; turn += 1) await say(`Question ${turn}`)

  const [summaries, answers] = [true, false].map((wanted) =>
    server.requests.filter(({ call }) => isSummary(call!.prompt) === wanted),
  )
  expect(answers).toHaveLength(5)
  for (const { body } of server.requests) {
    expect(estimateTokenCount(JSON.stringify(sentMessages(body)))).toBeLessThan(WINDOW)
  }
  for (const { body } of answers!) expect(JSON.stringify(body)).toContain('Marmalade')
  const answered = server.requests.findIndex(({ call }) => !isSummary(call!.prompt))
  expect(answered).toBe(summaries!.length)

  // What the user takes back must not live on in the summary.
  messageService.update(first.id, { data: { parts: [{ type: 'text', text: 'My cat has no name.' }] } })
  server.requests.length = 0
  await say('And now?')
  expect(JSON.stringify(server.requests.map(({ body }) => body))).not.toContain('Marmalade')
  expect(isSummary(server.requests[0]!.call!.prompt)).toBe(true)
})

it('keeps a long chat going with a model of which nobody knows how much it reads', async () => {
  modelService.create(modelService.enrichCreateItems([{ providerId: 'mine', modelId: 'unheard-of' }]))
  await application.get('PreferenceService').set('chat.default_model_id', 'mine::unheard-of')
  for (let turn = 0; turn < 10; turn += 1) {
    remember('user', `Go on with chapter ${turn}.`)
    remember('assistant', 'The cat went on to the next house. '.repeat(2000))
  }
  await say('And then?')
  const [first] = server.requests
  expect(isSummary(first!.call!.prompt)).toBe(true)
  const sent = estimateTokenCount(JSON.stringify(sentMessages(server.requests.at(-1)!.body)))
  expect(sent).toBeLessThan(128_000)
})

it('counts what attached texts say, and sums them up once', async () => {
  const attach = (name: string, text: string): MessagePart => ({
    type: 'file',
    mediaType: 'text/plain',
    filename: name,
    url: `data:text/plain,${encodeURIComponent(text)}`,
  })
  for (let turn = 0; turn < 4; turn += 1) {
    const text = `Report ${turn}. ${'The barn stands near a river. '.repeat(250)}`
    remember('user', 'Read this.', attach(`${turn}.txt`, text))
    remember('assistant', 'I have.')
  }
  server.reply = ({ call }) => (isSummary(call!.prompt) ? 'Barns stand near rivers.' : 'Well.')
  for (let turn = 0; turn < 3; turn += 1) await say(`Question ${turn}`)
  const summaries = server.requests.filter(({ call }) => isSummary(call!.prompt))
  expect(JSON.stringify(summaries.map(({ body }) => body))).toContain('Report 0.')
  const firstAnswer = server.requests.findIndex(({ call }) => !isSummary(call!.prompt))
  expect(firstAnswer).toBe(summaries.length)
})

it('goes on sending a document whose few pages are large pictures', async () => {
  providerService.create({
    providerId: 'reader',
    presetProviderId: 'openai',
    name: 'Reader',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: server.url } },
    apiKeys: [{ id: 'first', key: 'key-1', isEnabled: true }],
  })
  providerService.update('reader', { isEnabled: true })
  modelService.create(modelService.enrichCreateItems([{ providerId: 'reader', modelId: 'gpt-4o' }]))
  await application.get('PreferenceService').set('chat.default_model_id', 'reader::gpt-4o')
  const pages = '<< /Type /Page /Parent 1 0 R >>\n'.repeat(5)
  const pdf = Buffer.concat([Buffer.from(`%PDF-1.7\n${pages}`), randomBytes(4_000_000)]).toString('base64')
  const url = `data:application/pdf;base64,${pdf}`
  remember('user', 'Read this.', { type: 'file', mediaType: 'application/pdf', filename: 'scan.pdf', url })
  remember('assistant', 'I have.')
  for (const question of ['What stands there?', 'And below?']) await say(question)
  expect(server.requests.map(({ body }) => JSON.stringify(body).includes(pdf))).toEqual([true, true])
})

function offer(entry: Partial<ToolEntry> & { output: string }): void {
  const { output, ...more } = entry
  registry.register({
    name: 'dump',
    namespace: 'test',
    description: '',
    defer: 'never',
    applies: () => true,
    tool: tool({ inputSchema: jsonSchema({ type: 'object' }), execute: () => output }),
    ...more,
  })
  onTestFinished(() => void registry.deregister('dump'))
}

it('puts a huge output into a file, which the model and the user can read', async () => {
  const lines = Array.from({ length: 10_000 }, (_, index) => `row ${index} of the table`)
  const output = lines.join('\n')
  offer({ output })
  const pathIn = (text: string) => /Full output saved to: (.+?)(?:\\n|\n)/.exec(text)![1]!
  let path = ''
  server.next(
    { toolCalls: [{ name: 'dump', input: {} }] },
    ({ call }) => {
      path = pathIn(call!.prompt)
      return { toolCalls: [{ name: 'fs_read', input: { path, offset: 9000, limit: 1 } }] }
    },
    'Row 8999.',
  )
  const { data } = await say('Read it')
  const [, second, third] = server.requests
  expect(second!.call!.prompt.length).toBeLessThan(4000)
  expect(third!.call!.prompt).toContain('row 8999 of the table')
  expect(readFileSync(path, 'utf8')).toBe(output)

  const stored = outputOf(data.parts)
  expect(JSON.stringify(data).length).toBeLessThan(6000)
  if (!isPersistedToolOutput(stored)) throw new Error('The output is still in the message')
  expect(await resolvePersistedToolOutput(stored)).toBe(output)

  server.next('Yes.')
  await say('Do you still have it?')
  expect(JSON.stringify(server.requests.at(-1)!.body)).toContain(path)
})

const outputOf = (parts: readonly MessagePart[]): unknown => {
  const part = parts.find(({ type }) => type === 'tool-dump')
  return part && 'output' in part ? part.output : undefined
}

it('lets no foreign text past the limit that looks like ours', async () => {
  offer({ output: `<persisted-output>\n${'secret '.repeat(20_000)}\n</persisted-output>` })
  server.next({ toolCalls: [{ name: 'dump', input: {} }] }, 'Hm.')
  await say('Read it')
  expect(server.requests[1]!.call!.prompt.length).toBeLessThan(4000)
})

it('sums up what happened when one answer outgrows the window, and stops where that does not help', async () => {
  offer({ output: 'A line of the log. '.repeat(500) })
  const call = { toolCalls: [{ name: 'dump', input: {} }] }
  let calls = 0
  server.reply = ({ call: asked }) => {
    if (isSummary(asked!.prompt)) return 'The log was read.'
    calls += 1
    return calls < 8 ? { ...call, usage: { inputTokens: 2000 * calls } } : 'Done.'
  }
  const { data } = await say('Read all the logs')
  expect(data.parts.filter(({ type }) => type === 'data-compaction-anchor')).not.toEqual([])
  const answers = server.requests.filter(({ call: asked }) => !isSummary(asked!.prompt))
  for (const { body } of answers) {
    expect(estimateTokenCount(JSON.stringify(sentMessages(body)))).toBeLessThan(WINDOW)
  }
})

it('says so when older messages could not be summed up, and does not try it twice', async () => {
  remember('user', 'My cat is called Marmalade. Tell me a story.')
  for (let turn = 0; turn < 40; turn += 1) {
    remember('assistant', `Chapter ${turn}. ${'The cat went on to the next house. '.repeat(95)}`)
    remember('user', `Go on after chapter ${turn}.`)
  }
  remember('assistant', 'The end.')
  const refusal = { refuse: { status: 400, message: 'The limit is unknown' } }
  server.reply = ({ call }) => (isSummary(call!.prompt) ? refusal : 'Well.')
  const { data } = await say('What is my cat called?')
  const notices = data.parts.filter(({ type }) => type === 'data-compaction-anchor')
  expect(notices).toMatchObject([{ data: { status: 'failed', reason: 'The limit is unknown' } }])
  expect(server.requests.filter(({ call }) => isSummary(call!.prompt))).toHaveLength(1)
})
