import path from 'node:path'

import react from '@vitejs/plugin-react'
import { build, type Rolldown } from 'vite'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'

import type { Message } from '@shared/data/message'
import type { Topic } from '@shared/data/topic'
import { type ModelServer, startModelServer } from '@tests/modelServer'
import { addProvider } from '@tests/support/addProvider'
import { askDataApi } from '@tests/support/askDataApi'
import { startApp, type StartedApp } from '@tests/support/startApp'

import { aliases } from '../../../tools/aliases.ts'

const PAGE = path.resolve(import.meta.dirname, '../../../renderer/conversation/testPage.tsx')

/** What the page lends a test; the hooks behind it are typed there. */
declare const chat: {
  show(topicId: string): Promise<void>
  untilSeen(selector: string): Promise<void>
  engine: {
    runtime: { send(input: object): Promise<unknown>; stop(): Promise<void> }
    actions: Record<'regenerate' | 'editAndResend' | 'startNewContext', (...args: unknown[]) => Promise<void>>
    branches: Record<'setActiveBranch' | 'reserveBranch', (messageId: string) => Promise<void>>
    deleteMessages(messageIds: string[], options: { asksFirst: boolean }): Promise<boolean>
  }
}

let app: StartedApp
let server: ModelServer
let topicId: string

const ask = <Answer>(method: string, address: string, body?: unknown): Promise<Answer> =>
  askDataApi(app.page, method, address, body)

async function bundlePage(): Promise<string> {
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    resolve: { alias: aliases },
    plugins: [react()],
    define: { 'process.env.NODE_ENV': '"development"' },
    build: {
      write: false,
      minify: false,
      lib: { entry: PAGE, formats: ['iife'], name: 'conversationPage' },
    },
  })) as Rolldown.RolldownOutput[]
  return built[0]!.output[0].code
}

beforeAll(async () => {
  const [code] = await Promise.all([
    bundlePage(),
    startModelServer().then((started) => (server = started)),
    startApp().then((started) => (app = started)),
  ])
  await app.page.evaluate(code)
  await app.page.evaluate('chatIsReady')
  await addProvider(app.page, server.url, ['gpt-4o', 'gpt-4o-mini'])
  await app.page.evaluate(() => window.api.preference.set('chat.default_model_id', 'mine::gpt-4o'))
  await app.page.evaluate(() => window.api.preference.set('topic.naming.enabled', false))
})
afterAll(async () => {
  await app?.stop()
  await server?.stop()
})

beforeEach(async () => {
  server.reset()
  server.reply = 'Good morning'
  topicId = await showNewTopic()
})

async function showNewTopic(): Promise<string> {
  const { id } = await ask<Topic>('POST', '/topics', {})
  await show(id)
  return id
}

const show = (id: string) => app.page.evaluate((shown) => chat.show(shown), id)

/** What the reader sees, in order. */
const read = () =>
  app.page.locator('p[data-role]').evaluateAll((messages) =>
    messages.map((message) => ({
      id: message.dataset['id']!,
      role: message.dataset['role'],
      model: message.dataset['model'],
      siblings: message.dataset['siblings']?.split(' ').length,
      isBusy: message.getAttribute('aria-busy') === 'true',
      text: message.textContent,
    })),
  )
const texts = async () => (await read()).map(({ text }) => text)
const untilTexts = (...expected: unknown[]) =>
  vi.waitFor(async () => {
    expect(await texts()).toEqual(expected)
    expect((await read()).some(({ isBusy }) => isBusy)).toBe(false)
  })

const send = (text: string, mentionedModels?: string[]) =>
  app.page.evaluate(
    ([question, models]) =>
      chat.engine.runtime.send({ text: question, options: { mentionedModels: models } }),
    [text, mentionedModels] as const,
  )

const readStored = async (id = topicId) => {
  const { items } = await ask<{ items: { message: Message }[] }>('GET', `/topics/${id}/messages`)
  return items.map(({ message }) => message)
}
const textOf = ({ data }: Message) =>
  data.parts.map((part) => (part.type === 'text' ? part.text : '')).join('')

describe('a conversation', () => {
  it('shows what is stored, however often the reader leaves while it comes', async () => {
    const words = Array.from({ length: 2000 }, (_, index) => `w${index} `)
    const other = topicId
    topicId = await showNewTopic()
    const allVisited = Promise.withResolvers<void>()
    server.next({ text: words, pace: 1, hold: { after: 1900, until: allVisited.promise } })
    await send('Talk!')
    const isComing = await app.page.evaluate(
      async ([here, away]) => {
        for (let visit = 0; visit < 10; visit += 1) {
          await chat.show(away)
          await chat.show(here)
          await chat.untilSeen('p[data-role="assistant"]:not(:empty)')
        }
        return [...document.querySelectorAll('p[data-role]')].at(-1)?.getAttribute('aria-busy')
      },
      [topicId, other] as const,
    )
    expect(isComing).toBe('true')
    allVisited.resolve()
    await untilTexts('Talk!', words.join(''))
    expect((await readStored()).map(textOf)).toEqual(await texts())
  })

  it.each([
    ['refuses', { refuse: { status: 401 } }, /^\(error\)$/],
    [
      'breaks off',
      { text: 'Half an answer', breakOff: { after: 2, by: 'close' as const } },
      /^Half an \(error\)$/,
    ],
  ])('says so when the service %s, and keeps the question once', async (_name, reply, expected) => {
    server.reply = reply
    await send('Hi')
    await untilTexts('Hi', expect.stringMatching(expected))
    expect((await readStored()).map(({ role, status }) => [role, status])).toEqual([
      ['user', 'success'],
      ['assistant', 'error'],
    ])
  })

  it('can be stopped while the service is silent, and asked again', async () => {
    server.next({ silent: true })
    await send('Hi')
    await vi.waitFor(async () => expect((await read()).at(-1)?.isBusy).toBe(true))
    await vi.waitFor(() => expect(server.requests).toHaveLength(1))
    await app.page.evaluate(() => chat.engine.runtime.stop())
    await untilTexts('Hi', '')
    const [, answer] = await read()
    await app.page.evaluate((id) => chat.engine.actions.regenerate(id), answer!.id)
    await untilTexts('Hi', 'Good morning')
    expect((await read()).at(-1)).toMatchObject({ siblings: 2 })
  })

  it('keeps a question that could not be sent out of it', async () => {
    const failed = await send('Hi', ['gone::model']).catch((error: Error) => error.message)
    expect(failed).toContain('not found')
    await untilTexts()
    expect(await readStored()).toEqual([])
  })

  it('goes on from another version of a question, with all that followed it', async () => {
    server.next('First', 'Second', 'Third')
    await send('Hi')
    await untilTexts('Hi', 'First')
    await send('And?')
    await untilTexts('Hi', 'First', 'And?', 'Second')
    const [question] = await read()
    await app.page.evaluate(
      (id) => chat.engine.actions.editAndResend(id, [{ type: 'text', text: 'Hello' }]),
      question!.id,
    )
    await untilTexts('Hello', 'Third')
    expect((await read())[0]).toMatchObject({ siblings: 2 })
    await app.page.evaluate((id) => chat.engine.branches.setActiveBranch(id), question!.id)
    await untilTexts('Hi', 'First', 'And?', 'Second')

    const [, , followUp] = await read()
    await app.page.evaluate((id) => chat.engine.deleteMessages([id], { asksFirst: false }), followUp!.id)
    await untilTexts('Hi', 'First', 'Second')
    const [, first] = await read()
    await app.page.evaluate((id) => chat.engine.branches.reserveBranch(id), first!.id)
    await untilTexts('Hi', 'First')
    await send('Something else')
    await untilTexts('Hi', 'First', 'Something else', 'Good morning')
  })

  it('is answered by several models at once, and takes what the user says meanwhile', async () => {
    const asked = Promise.withResolvers<void>()
    server.reply = ({ call }) => ({ text: `I am ${call?.model}`, hold: { after: 1, until: asked.promise } })
    await send('Who?', ['mine::gpt-4o', 'mine::gpt-4o-mini'])
    await vi.waitFor(async () => expect((await read()).filter(({ isBusy }) => isBusy)).toHaveLength(2))
    await send('Really?')
    asked.resolve()
    await untilTexts('Who?', 'I am gpt-4o', 'I am gpt-4o-mini', 'Really?', 'I am gpt-4o')
    expect(await readStored()).toHaveLength(4)
  })

  it('drops an answer when its question is asked anew', async () => {
    server.next({ text: 'Too long', hold: { after: 1, until: new Promise(() => {}) } })
    await send('Hi')
    await vi.waitFor(async () => expect((await read()).at(-1)?.text).toContain('Too'))
    const [question] = await read()
    await app.page.evaluate(
      (id) => chat.engine.actions.editAndResend(id, [{ type: 'text', text: 'Hello' }]),
      question!.id,
    )
    await untilTexts('Hello', 'Good morning')
    await vi.waitFor(() => expect(server.requests.map(({ isCutOff }) => isCutOff)).toEqual([true, false]))
  })

  it('gets a boundary and loses it again', async () => {
    await send('Hi')
    await untilTexts('Hi', 'Good morning')
    const toggle = () =>
      app.page.evaluate(() =>
        Promise.all([chat.engine.actions.startNewContext(), chat.engine.actions.startNewContext()]),
      )
    await toggle()
    await untilTexts('Hi', 'Good morning', '')
    await toggle()
    await untilTexts('Hi', 'Good morning')
  })
})
