/**
 * Makes a profile with something of everything in it, to see how pages look when they are used: chats with branches,
 * agents at work, documents, notes, files, paintings, translations, tasks and weeks of usage.
 *
 *   npm run build && npx node tools/fillProfile.ts NEW_FOLDER [--port 9398] [--model-port 4123]
 *
 * Its models answer while `npx node tests/modelServer/run.ts` runs. For many chats there is `seedProfile.ts`.
 */
import Database from 'better-sqlite3'
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { parseArgs } from 'node:util'

import type { KnowledgeItem } from '../shared/data/knowledge'
import type { MessagePart } from '../shared/data/message'
import type { IpcInput, IpcOutput, IpcRoute } from '../shared/ipc'
import { startModelServer } from '../tests/modelServer/index.ts'
import {
  AGENTS,
  ASSISTANTS,
  CHATS,
  type ExampleChat,
  FILES,
  MODELS,
  NOTES,
  PICTURES,
  PROMPTS,
  SESSIONS,
  TRANSLATIONS,
} from './exampleLife.ts'
import { startHeadless } from './headless.ts'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    port: { type: 'string', default: '9398' },
    'model-port': { type: 'string', default: '4123' },
  },
})
const folder = path.resolve(positionals[0] ?? '')
if (!positionals[0] || existsSync(folder)) throw new Error('Name a folder that does not exist yet')

/** What the person has on the disk. The program refuses files that lie among its own data. */
const documents = `${folder}-documents`
for (const [place, files] of [
  [path.join(documents, 'library'), FILES],
  [path.join(folder, 'Data/Notes'), NOTES],
] as const) {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(place, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
}

/** What the program calls the models, by their ids. */
const modelNames = new Map<string, string>()

const modelPort = Number(values['model-port'])
const baseUrl = `http://127.0.0.1:${modelPort}`
const isServed = await fetch(`${baseUrl}/v1/models`).then(
  () => true,
  () => false, // Then nobody listens there yet.
)
const server = isServed ? undefined : await startModelServer({ port: modelPort })
const { page, stop } = await startHeadless({ userData: folder, home: folder, port: values.port })

async function ask<Route extends IpcRoute>(route: Route, input?: IpcInput<Route>): Promise<IpcOutput<Route>> {
  const reply = await page.evaluate(([name, value]) => window.api.ipcApi.request(name as string, value), [
    route,
    input,
  ] as unknown[])
  if (!reply.ok) throw new Error(`${route}: ${reply.error.message}`)
  return reply.data as IpcOutput<Route>
}

async function store<Answer = { id: string }>(
  method: string,
  address: string,
  body?: unknown,
): Promise<Answer> {
  const request = { id: randomUUID(), method, path: address, body }
  const { data, error } = await page.evaluate((given) => window.api.dataApi.request(given as never), request)
  if (error) throw new Error(`${method} ${address}: ${error.message} ${JSON.stringify(error)}`)
  return data as Answer
}

/** One after the other, since lists keep the order in which things came. */
async function each<Item, Answer>(
  items: readonly Item[],
  work: (item: Item, at: number) => Promise<Answer>,
): Promise<Answer[]> {
  const answers: Answer[] = []
  for (const [at, item] of items.entries()) answers.push(await work(item, at))
  return answers
}

try {
  const model = await addServices()
  await page.evaluate((choice) => window.api.preference.setMultiple(choice), {
    'app.onboarding.provider_setup.status': 'completed',
    'app.user.name': 'Mira',
    'chat.default_model_id': model,
    'feature.translate.model_id': model,
    'feature.paintings.default_model_id': 'pictures::gpt-image-1',
  } as never)
  const pictures = await addFiles()
  const knowledgeBaseId = await addKnowledge()
  const mcpServerId = await addToolServers()
  await addChats(model, pictures[0]!, { knowledgeBaseIds: [knowledgeBaseId], mcpServerIds: [mcpServerId] })
  await addAgents(model)
  await each(PICTURES, (prompt, at) =>
    store('POST', '/paintings', {
      providerId: 'pictures',
      modelId: 'pictures::gpt-image-1',
      prompt,
      files: { output: at === 1 ? [pictures[1], pictures[2]] : [pictures[at]], input: [] },
    }),
  )
  await addTranslations()
  await each(PROMPTS, ([title, content]) => store('POST', '/prompts', { title, content }))
  await each(['Catalogue', 'Intranet of the town'], (name, at) =>
    store('POST', '/mini-apps', { appId: `own-${at}`, name, url: `https://${at}.example.org` }),
  )
  await untilRead(knowledgeBaseId)
} finally {
  await stop()
  await server?.stop()
}
spreadOverWeeks()
console.log(`Ready: npm start -- --user-data-dir=${folder}`)

// ---- what is in it ------------------------------------------------------------------------------------------

/** Answers the model that everything uses. */
async function addServices(): Promise<string> {
  const endpoint = 'openai-chat-completions'
  const services = {
    library: ['Models of the library', [...MODELS, 'text-embedding-3-small', 'bge-reranker-v2-m3']],
    pictures: ['Picture service', ['gpt-image-1']],
  } as const
  for (const [providerId, [name, models]] of Object.entries(services)) {
    await store('POST', '/providers', {
      providerId,
      name,
      defaultChatEndpoint: endpoint,
      endpointConfigs: { [endpoint]: { baseUrl } },
      apiKeys: [{ id: randomUUID(), key: 'example-key-1234', label: 'Everybody', isEnabled: true }],
    })
    await store('PATCH', `/providers/${providerId}`, { isEnabled: true })
    const added = await store<{ id: string; name: string }[]>(
      'POST',
      '/models',
      models.map((modelId) => ({ providerId, modelId })),
    )
    for (const { id, name: shown } of added) modelNames.set(id, shown)
  }
  return 'library::gpt-5'
}

/** Answers the ids of the pictures. */
async function addFiles(): Promise<string[]> {
  const cleanupPolicy = 'manual' as const
  const paths = Object.keys(FILES).map((name) => path.join(documents, 'library', name))
  await ask('file.batch_create_internal_entries', {
    items: paths.map((file) => ({ source: 'path' as const, path: file as never, cleanupPolicy })),
  })
  const { succeeded } = await ask('file.batch_create_internal_entries', {
    items: await each(PICTURES, async (name, at) => ({
      source: 'base64' as const,
      data: (await page.evaluate(drawLandscape, at)) as never,
      name: name as never,
      cleanupPolicy,
    })),
  })
  return succeeded.map(({ id }) => id)
}

async function addKnowledge(): Promise<string> {
  const [first] = await each(['Reading room handbook', 'Town history', 'Empty base'], async (name, at) => {
    const { id } = await ask('knowledge.create_base', {
      base: { name, embeddingModelId: 'library::text-embedding-3-small', dimensions: 64 },
    })
    const source = path.join(documents, 'library')
    const items = [
      { type: 'directory', data: { source } },
      { type: 'note', data: { source: 'House rules', content: 'Write short sentences. Close the windows.' } },
      // Nobody answers there: this is how an item looks that could not be read.
      { type: 'url', data: { source: 'http://127.0.0.1:9/hours', url: 'http://127.0.0.1:9/hours' } },
    ]
    if (at < 2) await ask('knowledge.add_items', { baseId: id, items: items.slice(at) as never })
    return id
  })
  return first!
}

/** Documents are read in the background. */
async function untilRead(baseId: string): Promise<void> {
  for (let tries = 0; tries < 120; tries++) {
    const { items } = await store<{ items: KnowledgeItem[] }>('GET', `/knowledge-bases/${baseId}/items`)
    if (items.every(({ status }) => status === 'completed' || status === 'failed')) return
    await delay(500)
  }
}

async function addToolServers(): Promise<string> {
  const servers = [
    { name: 'Catalogue of the library', type: 'streamableHttp', baseUrl: 'http://127.0.0.1:9/mcp' },
    { name: 'Files', description: 'Reads and writes below one folder', type: 'stdio', command: 'npx' },
  ]
  const [first] = await each(servers, (server) => store('POST', '/mcp-servers', server))
  return first!.id
}

async function addChats(modelId: string, pictureId: string, tools: object): Promise<void> {
  // The one that every profile begins with gets its model when a service is set up.
  const { items: given } = await store<{ items: { id: string }[] }>('GET', '/assistants')
  await each(given, ({ id }) => store('PATCH', `/assistants/${id}`, { modelId }))
  const assistants = await each(ASSISTANTS, ([emoji, name, description], at) =>
    store('POST', '/assistants', { emoji, name, description, modelId, ...(at === 0 && tools) }),
  )
  const { [pictureId]: picture } = await ask('file.batch_get_physical_paths', { ids: [pictureId] })
  const image = {
    type: 'file',
    mediaType: 'image/png',
    filename: 'bay.png',
    url: `file://${encodeURI(picture!)}`,
    providerMetadata: { zentri: { fileEntryId: pictureId } },
  } as MessagePart

  await each(CHATS.toReversed(), async (chat) => {
    const assistantId = chat.assistant === undefined ? null : assistants[chat.assistant]!.id
    const topic = await store('POST', '/topics', { name: chat.name, assistantId })
    await store('PATCH', `/topics/${topic.id}`, { isNameManuallyEdited: true })
    const say = (role: 'user' | 'assistant', parts: MessagePart[], more: object = {}) =>
      store('POST', `/topics/${topic.id}/messages`, { role, data: { parts }, status: 'success', ...more })

    const question = await say('user', [text(chat.question), ...(chat.withPicture ? [image] : [])])
    const others = chat.others ?? []
    const group = others.length > 0 ? { siblingsGroupId: 1 } : {}
    const first = await say('assistant', answerOf(chat), { ...by(modelId), ...group })
    await each(others, (other, at) =>
      say('assistant', [text(other)], {
        parentId: question.id,
        setAsActive: false,
        ...by(`library::${MODELS[at + 1]}`),
        ...group,
      }),
    )
    // A second branch: the same said in other words, and gone on with.
    await say('user', [text('Thank you. And in one sentence?')], { parentId: first.id })
    const last = await say(
      'assistant',
      [text('Look at what people did last year, and do it a little earlier.')],
      by(modelId),
    )
    await say('user', [text('Now say it to a child.')], { parentId: first.id, setAsActive: false })
    await store('PUT', `/topics/${topic.id}/active-node`, { nodeId: others.length > 0 ? first.id : last.id })
    if (chat.isPinned) await store('POST', '/pins', { entityType: 'topic', entityId: topic.id })
  })
}

function answerOf({ answer, sources = [], thinking }: ExampleChat): MessagePart[] {
  const output = sources.map(([title, url], at) => ({ id: `w-${at + 1}`, title, url, content: title }))
  return [
    ...(thinking
      ? [{ type: 'reasoning', text: thinking, providerMetadata: { zentri: { thinkingMs: 7000 } } }]
      : []),
    ...(sources.length > 0
      ? [call('web_search', { query: 'school holidays February 2026' }, output, 'tool-web_search')]
      : []),
    text(answer),
  ] as MessagePart[]
}

async function addAgents(model: string): Promise<void> {
  const { items: given } = await store<{ items: { id: string }[] }>('GET', '/agents')
  await each(given, ({ id }) => store('PATCH', `/agents/${id}`, { model }))
  const agents = await each(AGENTS, ([avatar, name, description]) =>
    ask('ai.agent.create', { type: 'claude-code', name, description, model, configuration: { avatar } }),
  )
  const agentId = agents[0]!.id
  const folders = await each(Object.entries(SESSIONS).toReversed(), async ([name, sessions]) => {
    const place = path.join(documents, name)
    mkdirSync(place, { recursive: true })
    writeFileSync(path.join(place, 'program.css'), '@page { size: A5; margin: 12mm; }\n')
    const { id: workspaceId } = await store('POST', '/agent-workspaces', { path: place })
    const workspace = { type: 'user' as const, workspaceId }
    await each(sessions.toReversed(), async (title) => {
      const session = await store('POST', '/agent-sessions', { agentId, name: title, workspace })
      const messages = [
        {
          role: 'user',
          data: { parts: [text('The printed program cuts off the last evening. Please mend it.')] },
        },
        { role: 'assistant', data: { parts: agentAnswer(place) }, status: 'success', ...by(model) },
      ]
      await store('POST', `/agent-sessions/${session.id}/messages`, { messages })
    })
    return workspace
  })
  await each(['Summary of the week', 'Look for broken links'], (name, at) =>
    ask('ai.agent.task.create', {
      agentId,
      name,
      prompt: 'Read what has changed and write five lines about it.',
      trigger: at ? { kind: 'interval', ms: 7_200_000 } : { kind: 'cron', expr: '0 9 * * 1' },
      workspace: folders[at]!,
    }),
  )
  const channels = { telegram: 'Volunteers', slack: 'Team of the library' }
  await each(Object.entries(channels), ([type, name]) =>
    store('POST', '/agent-channels', {
      type,
      name,
      agentId,
      workspace: folders[0],
      isActive: false,
      config: { type, bot_token: 'example', app_token: 'example' },
    }),
  )
}

function agentAnswer(place: string): MessagePart[] {
  const file_path = path.join(place, 'program.css')
  const toDos = ['Find the missing evening', 'Make the rows lower', 'Compare both pages']
  return [
    ...toDos.map((subject, at) =>
      call('TaskCreate', { subject, description: subject }, { task: { id: `${at + 1}`, subject } }),
    ),
    call('Read', { file_path }, '     1→@page { size: A5; margin: 12mm; }\n'),
    call('Bash', { command: 'pdfinfo program-2026.pdf' }, 'Pages: 13\nPage size: 420 x 595 pts (A5)'),
    text('The page is A5, but the table is set for twelve evenings and you have thirteen.'),
    call('TaskUpdate', { taskId: '1', status: 'completed' }, {}),
    call('Edit', { file_path, old_string: 'margin: 12mm', new_string: 'margin: 10mm' }, 'Saved'),
    call('TaskUpdate', { taskId: '2', status: 'in_progress' }, {}),
    text('Now all thirteen fit:\n\n```css\n@page { size: A5; margin: 10mm; }\n```'),
  ]
}

async function addTranslations(): Promise<void> {
  await each(TRANSLATIONS, async ([sourceText, targetText, sourceLanguage, targetLanguage], at) => {
    const texts = { sourceText, targetText, sourceLanguage, targetLanguage }
    const { id } = await store('POST', '/translate/histories', texts)
    if (at === 1) await store('PATCH', `/translate/histories/${id}`, { star: true })
  })
}

// ---- pieces -------------------------------------------------------------------------------------------------

function text(content: string): MessagePart {
  return { type: 'text', text: content, state: 'done' }
}

function call(name: string, input: unknown, output: unknown, type = 'dynamic-tool'): MessagePart {
  const toolName = type === 'dynamic-tool' ? { toolName: name } : {}
  const state = 'output-available'
  return { type, ...toolName, toolCallId: randomUUID(), state, input, output } as MessagePart
}

/** Who has answered, as messages keep it. */
function by(modelId: string): object {
  const [provider, id] = modelId.split('::') as [string, string]
  const name = modelNames.get(modelId) ?? id
  return { modelId, messageSnapshot: { model: { id, name, provider } } }
}

/** Runs in the page, which can draw. Gives a picture as a data address. */
function drawLandscape(seed: number): string {
  const canvas = document.createElement('canvas')
  const sizes = [960, 640, 768, 768, 640, 960] as const
  const width = sizes[seed % 6]!
  const height = sizes[(seed + 1) % 6]!
  Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d')!
  const hue = 200 + seed * 47
  const sky = context.createLinearGradient(0, 0, 0, height)
  sky.addColorStop(0, `hsl(${hue} 55% 38%)`)
  sky.addColorStop(1, `hsl(${hue + 150} 75% 78%)`)
  context.fillStyle = sky
  context.fillRect(0, 0, width, height)
  context.fillStyle = 'hsl(45 90% 88%)'
  context.beginPath()
  context.arc(width * (0.25 + seed * 0.1), height * 0.4, height * 0.07, 0, 7)
  context.fill()
  for (let hill = 0; hill < 4; hill++) {
    context.fillStyle = `hsl(${hue + 20} 35% ${42 - hill * 9}%)`
    context.beginPath()
    context.moveTo(0, height)
    for (let x = 0; x <= width; x += 8) {
      const wave = Math.sin(x / (90 + hill * 40) + seed + hill * 2) + Math.sin(x / 37 + hill) / 4
      context.lineTo(x, height * (0.55 + hill * 0.1) + wave * 26)
    }
    context.lineTo(width, height)
    context.fill()
  }
  return canvas.toDataURL('image/png')
}

/** Everything was made within seconds. No route takes a time, so this part writes to the closed database. */
function spreadOverWeeks(): void {
  const database = new Database(path.join(folder, 'Data/zentri-studio.sqlite'))
  const hour = 3_600_000
  const now = Date.now()
  for (const table of ['topic', 'agent_session']) {
    const ids = database.prepare(`SELECT id FROM ${table} ORDER BY created_at DESC`).pluck().all()
    const date = database.prepare(`UPDATE ${table} SET created_at = ?, updated_at = ? WHERE id = ?`)
    ids.forEach((id, at) => {
      const time = now - Math.round((at * 0.7) ** 2.2 * 2 * hour)
      date.run(time - hour, time, id)
    })
  }
  const use = database.prepare(
    `INSERT INTO ai_usage_record (id, request_id, record_kind, request_count, provider_id, provider_name, model_id,
      model_name, source_type, source_name, modality, api_key_attribution, input_tokens, output_tokens, total_tokens,
      cost, cost_currency, cost_source, time_first_token_ms, time_completion_ms, created_at)
     VALUES (?, ?, 'invocation', 1, 'library', 'Models of the library', ?, ?, 'assistant', ?, 'language', 'unknown',
      ?, ?, ?, ?, 'USD', 'computed', ?, ?, ?)`,
  )
  database.transaction(() => {
    for (let at = 0; at < 900; at++) {
      // Uneven, and the same each time: fewer requests long ago, hardly any on some days.
      const chance = (Math.sin(at * 12.9898) * 43_758.5453) % 1
      const time = now - Math.round(Math.abs(chance) ** 1.4 * 70 * 24 + (at % 9)) * hour
      const model = MODELS[Math.floor(((at * 7) % 17) / 4)]!
      const input = 400 + ((at * 7919) % 9000)
      const output = 80 + ((at * 104_729) % 1900)
      const [, assistant] = ASSISTANTS[at % ASSISTANTS.length]!
      const cost = (input * 1.25 + output * 10) / 1_000_000
      const times = [300 + (at % 900), 2000 + output * 9, time]
      const id = randomUUID()
      use.run(
        id,
        id,
        `library::${model}`,
        modelNames.get(`library::${model}`),
        assistant,
        input,
        output,
        input + output,
        cost,
        ...times,
      )
    }
  })()
  database.close()
}
