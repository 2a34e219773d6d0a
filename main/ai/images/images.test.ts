import { setTimeout as delay } from 'node:timers/promises'

import { describe, expect, it, onTestFinished, vi } from 'vitest'

import type { FileEntry } from '@shared/data/file'
import { DEFAULT_ASSISTANT_SETTINGS } from '@shared/data/assistant'
import type { ImageGenerationSupport, UniqueModelId } from '@shared/data/model'
import { describeFailure } from '@shared/errors/failureKinds'
import { testAi } from '@tests/support/testAi'

import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { assistantDataService } from '../../data/assistant/AssistantDataService'
import { fileEntryService } from '../../data/file/FileEntryService'
import { FileManager } from '../../files/FileManager'
import { JobManager } from '../../services/jobs/JobManager'
import { PowerService } from '../../services/power/PowerService'
import { SchedulerService } from '../../services/scheduler/SchedulerService'
import {
  generateImageFromPrompt,
  PAINTING_EDIT_NOT_SUPPORTED_NOTE,
  PAINTING_GENERATE_NOT_SUPPORTED_NOTE,
  PAINTING_INPUT_IMAGE_ERROR_NOTE,
} from './generateImageTool'
import { WindowManager } from '../../services/windows/WindowManager'
import { ImageGenerationService } from './ImageGenerationService'
import { aiImageHandlers } from './imageHandlers'

const FOX = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

async function testImages() {
  const more = {
    WindowManager,
    SchedulerService,
    PowerService,
    JobManager,
    FileManager,
    ImageGenerationService,
  }
  const test = await testAi({ anyAddress: true }, more)
  test.server.serve('/fox.png', FOX)
  const readFile = async ({ id }: FileEntry) =>
    (await test.app.get('FileManager').read(id, { encoding: 'binary' })).content
  return { ...test, readFile }
}

/** Lets seconds pass in no time, but not so fast that a request on a busy machine seems to take minutes. */
async function passTimeUntil(isDone: () => boolean): Promise<void> {
  for (let seconds = 0; !isDone(); seconds += 1) {
    if (seconds === 1_000) throw new Error('It never happened')
    await vi.advanceTimersByTimeAsync(1_000)
    await delay(10)
  }
}

describe('a service that draws in tasks', () => {
  async function testTasks() {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const test = await testImages()
    const { server, addModel } = test
    const uniqueModelId = addModel('wanx2.1-t2i-turbo', {
      provider: {
        providerId: 'dashscope',
        presetProviderId: 'dashscope',
        endpointConfigs: { 'openai-chat-completions': { baseUrl: `${server.url}/compatible-mode/v1` } },
      },
    })
    let state = 'RUNNING'
    const submitted = '/api/v1/services/aigc/text2image/image-synthesis'
    server.serve(submitted, { output: { task_id: 'fox-1', task_status: 'PENDING' } })
    server.serve('/api/v1/tasks/fox-1', () => ({
      output: { task_status: state, results: [{ url: `${server.url}/fox.png` }] },
    }))
    server.serve('/api/v1/tasks/fox-1/cancel', {})
    const count = (path: string) => server.requests.filter((request) => request.path === path).length
    return {
      ...test,
      draw: (signal?: AbortSignal) =>
        test.ai.generateImage({
          uniqueModelId,
          prompt: 'Draw a fox',
          cleanupPolicy: 'delete_when_unreferenced',
          requestOptions: { signal },
        }),
      finish: () => (state = 'SUCCEEDED'),
      submits: () => count(submitted),
      polls: () => count('/api/v1/tasks/fox-1'),
      cancels: () => count('/api/v1/tasks/fox-1/cancel'),
    }
  }

  it('is asked until the picture is there', async () => {
    const { draw, finish, submits, polls, readFile } = await testTasks()
    const drawing = draw()
    await passTimeUntil(() => polls() >= 2)
    finish()
    let files: FileEntry[] = []
    void drawing.then((result) => (files = result.files))
    await passTimeUntil(() => files.length > 0)
    expect(Buffer.from(await readFile(files[0]!))).toEqual(FOX)
    expect(submits()).toBe(1)
  })

  it('hears once that nobody wants the picture any more', async () => {
    const { draw, polls, cancels } = await testTasks()
    const stop = new AbortController()
    const drawing = draw(stop.signal)
    await passTimeUntil(() => polls() >= 2)
    stop.abort()
    await expect(drawing).rejects.toMatchObject({ name: 'AbortError' })
    await passTimeUntil(() => cancels() > 0)
    expect(cancels()).toBe(1)
  })

  it('is not there, and pages can say so in their own words', async () => {
    const { draw, server } = await testTasks()
    await server.stop()
    const failure = await draw().catch((error: Error) => error)
    expect(describeFailure(failure as Error)).toEqual({ kind: 'unreachable' })
  })

  it('is paid once, also when the program ends meanwhile; the picture stays', async () => {
    const { app, draw, finish, submits, polls, cancels } = await testTasks()
    void draw().catch(() => {})
    await passTimeUntil(() => polls() >= 2)
    await app.restart()
    finish()
    const kept = () => fileEntryService.findMany({ origin: 'internal' })
    await passTimeUntil(() => kept().some(({ cleanupPolicy }) => cleanupPolicy === 'manual'))
    expect(kept()).toHaveLength(1)
    expect({ submits: submits(), cancels: cancels() }).toEqual({ submits: 1, cancels: 0 })
  })
})

/** How a service answers, and what its picture may look like in it. */
interface Service {
  preset: string
  model: string
  path: string
  answer(picture: string): object
  /** Its address for pictures to change, when that is another one. */
  editPath?: string
  /** Behind the server's address. */
  host?: string
  cannotEdit?: boolean
  /** It never gives an address. */
  isContentOnly?: boolean
  /** Where the picture is when the first answer names a task. */
  task?: [path: string, answer: (picture: string) => object]
}

const openai = (picture: string) => ({ data: [isBase64(picture) ? { b64_json: picture } : { url: picture }] })
const isBase64 = (picture: string) => !/^(?:https?|data):/.test(picture)
const images = { path: '/v1/images/generations', editPath: '/v1/images/edits', answer: openai }
const gemini = (picture: string) => ({
  candidates: [
    {
      content: { role: 'model', parts: [{ inlineData: { mimeType: 'image/png', data: picture } }] },
      finishReason: 'STOP',
    },
  ],
})

const SERVICES: Service[] = [
  { preset: 'openai', model: 'gpt-image-1', ...images },
  { preset: 'grok', model: 'grok-imagine-image', ...images },
  { preset: 'together', model: 'flux-schnell', ...images },
  { preset: 'new-api', model: 'gpt-image-1', ...images },
  { preset: 'zentriin', model: 'openai/gpt-image-1', ...images },
  { preset: 'aihubmix', model: 'gpt-image-1', ...images },
  { preset: 'dmxapi', model: 'gpt-image-1', ...images },
  { preset: 'zhipu', model: 'cogview-4', ...images, cannotEdit: true },
  { preset: 'doubao', model: 'doubao-seedream-4-0', ...images, editPath: undefined },
  { preset: 'aihubmix', model: 'doubao-seedream-4-0', ...images, editPath: undefined },
  {
    preset: 'silicon',
    model: 'Kwai-Kolors/Kolors',
    path: '/v1/images/generations',
    answer: (url) => ({ images: [{ url }] }),
  },
  {
    preset: 'minimax',
    model: 'image-01',
    path: '/v1/image_generation',
    answer: (picture) => ({
      base_resp: { status_code: 0 },
      data: isBase64(picture) ? { image_base64: [picture] } : { image_urls: [picture] },
    }),
  },
  {
    preset: 'dashscope',
    model: 'qwen-image-edit',
    host: '/compatible-mode/v1',
    path: '/api/v1/services/aigc/multimodal-generation/generation',
    answer: (image) => ({ output: { choices: [{ message: { content: [{ image }] } }] } }),
  },
  {
    preset: 'ppio',
    model: 'seedream-4.0',
    host: '/v3/openai',
    path: '/v3/seedream-4.0',
    answer: (picture) => ({ images: [picture] }),
  },
  {
    preset: 'ollama',
    model: 'z-image',
    path: '/api/generate',
    answer: (image) => ({ image }),
    cannotEdit: true,
  },
  {
    preset: 'ovms',
    model: 'flux',
    path: '/v3/images/generations',
    host: '/v3',
    answer: openai,
    cannotEdit: true,
  },
  {
    preset: 'modelscope',
    model: 'Qwen/Qwen-Image',
    path: '/v1/images/generations',
    answer: () => ({ task_id: 'fox-1' }),
    task: ['/v1/tasks/fox-1', (picture) => ({ task_status: 'SUCCEED', output_images: [picture] })],
  },
  {
    preset: 'aihubmix',
    model: 'flux-kontext-max',
    path: '/v1/models/bfl/flux-kontext-max/predictions',
    answer: () => ({ output: [{ taskId: 'fox-1' }] }),
    task: ['/v1/tasks/fox-1', (sample) => ({ status: 'Ready', result: { sample } })],
  },
  {
    preset: 'aihubmix',
    model: 'V_2',
    path: '/ideogram/generate',
    editPath: '/ideogram/remix',
    answer: openai,
  },
  {
    preset: 'gemini',
    model: 'imagen-4.0-generate-001',
    path: '/v1beta/models/imagen-4.0-generate-001:predict',
    answer: (picture) => ({ predictions: [{ bytesBase64Encoded: picture }] }),
    isContentOnly: true,
    cannotEdit: true,
  },
  {
    preset: 'azure-openai',
    model: 'gpt-image-1',
    path: '/openai/v1/images/generations',
    editPath: '/openai/v1/images/edits',
    answer: openai,
    isContentOnly: true,
  },
  {
    preset: 'gateway',
    model: 'gpt-image-1',
    path: '/v1/image-model',
    answer: (picture) => ({ images: [picture] }),
    isContentOnly: true,
  },
  {
    preset: 'aihubmix',
    model: 'gemini-2.5-flash-image',
    path: '/v1beta/models/gemini-2.5-flash-image:generateContent',
    answer: gemini,
    isContentOnly: true,
  },
  {
    preset: 'gemini',
    model: 'gemini-2.5-flash-image',
    path: '/v1beta/models/gemini-2.5-flash-image:generateContent',
    answer: gemini,
    isContentOnly: true,
  },
]

describe('a chat model', () => {
  it('has pictures made, and is told their ids', async () => {
    const { app, server, addModel, answer } = await testImages()
    const painter = addModel('gpt-image-1', { provider: { providerId: 'painter' } })
    app.get('PreferenceService').set('feature.paintings.default_model_id', painter as UniqueModelId)
    const uniqueModelId = addModel('gpt-4o')
    const assistant = assistantDataService.create({
      name: 'Painter',
      modelId: uniqueModelId as UniqueModelId,
      settings: { ...DEFAULT_ASSISTANT_SETTINGS, enableGenerateImage: true },
    })
    server.serve('/v1/images/generations', openai(FOX.toString('base64')))
    const input = { prompt: 'Draw a fox', quality: 'high' }
    server.next({ toolCalls: [{ name: 'generate_image', input }] }, 'Here it is.')
    const message = await answer(uniqueModelId, { assistantId: assistant.id, messageId: 'answer' })
    const [file] = fileEntryService.findMany({ origin: 'internal' })
    expect(file).toMatchObject({ cleanupPolicy: 'manual', ext: 'png' })
    expect(message.parts).toContainEqual(
      expect.objectContaining({ type: 'tool-generate_image', output: [{ id: file!.id, name: file!.name }] }),
    )
    expect(JSON.stringify(server.requests.at(-1)!.body)).toContain(file!.id)
    expect(server.requests[1]!.body).toMatchObject({ prompt: 'Draw a fox', quality: 'high' })
  })

  it('has a photo changed that the reader has attached', async () => {
    const { app, server, addService, answer } = await testImages()
    const painter = addService('openai', 'gpt-image-1')
    app.get('PreferenceService').set('feature.paintings.default_model_id', painter as UniqueModelId)
    const uniqueModelId = addService('openai', 'gpt-4o')
    const assistant = assistantDataService.create({
      name: 'Painter',
      modelId: uniqueModelId as UniqueModelId,
      settings: { ...DEFAULT_ASSISTANT_SETTINGS, enableGenerateImage: true },
    })
    const photo = await app.get('FileManager').createInternalEntry({
      source: 'base64',
      data: `data:image/png;base64,${FOX.toString('base64')}`,
      cleanupPolicy: 'manual',
    })
    server.serve('/v1/images/edits', openai(FOX.toString('base64')))
    server.next(({ body }) => {
      const [, id] = /FileEntry id of the picture \S+ is ([\w-]+)/.exec(JSON.stringify(body))!
      return { toolCalls: [{ name: 'generate_image', input: { prompt: 'Red', image_ids: [id] } }] }
    }, 'Here it is.')
    const file = { type: 'file' as const, url: '', mediaType: 'image/png', filename: 'fox.png' }
    const parts = [{ ...file, providerMetadata: { zentri: { fileEntryId: photo.id } } }]
    const messages = [{ id: 'question', role: 'user' as const, parts }]
    const message = await answer(uniqueModelId, { assistantId: assistant.id, messageId: 'answer', messages })
    expect(message.parts).toContainEqual(
      expect.objectContaining({
        type: 'tool-generate_image',
        output: [{ id: expect.any(String) as string, name: expect.any(String) as string }],
      }),
    )
  })

  it('learns why the service has drawn nothing, as the reader does', async () => {
    const { addModel, server } = await testImages()
    server.serve('/v1/images/generations', { error: { message: 'No credit left' } }, 402)
    const model = { uniqueModelId: addModel('gpt-image-1') }
    expect(await generateImageFromPrompt({ prompt: 'Draw a fox' }, undefined, model)).toEqual({
      error: expect.stringContaining('No credit left') as string,
      reason: 'No credit left',
    })
  })

  it.each<[Record<string, unknown>, ImageGenerationSupport | undefined, string]>([
    [{ image_ids: ['x'] }, { modes: { generate: { supports: {} } } }, PAINTING_EDIT_NOT_SUPPORTED_NOTE],
    [{}, { modes: { edit: { supports: {} } } }, PAINTING_GENERATE_NOT_SUPPORTED_NOTE],
    [{ image_ids: ['x'] }, { modes: { edit: { supports: {} } } }, PAINTING_INPUT_IMAGE_ERROR_NOTE],
  ])('is told what the painting model can not do: %j of %j', async (input, support, error) => {
    await testImages()
    const model = { uniqueModelId: 'a::b', support }
    expect(await generateImageFromPrompt({ prompt: 'x', ...input }, undefined, model)).toEqual({ error })
  })
})

it.each([
  { preset: 'doubao', model: 'doubao-seedream-4-0' },
  { preset: 'aihubmix', model: 'doubao-seedream-4-0' },
])('Seedream makes a series of pictures at $preset', async (service) => {
  const { server, ai, uniqueModelId } = await testService(service)
  const picture = { b64_json: FOX.toString('base64') }
  server.serve('/v1/images/generations', { data: [picture, picture] })
  const paramValues = { sequentialImageGeneration: 'auto', maxImages: 2, addWatermark: false, size: '2K' }
  const { files } = await ai.generateImage({
    uniqueModelId,
    prompt: 'Draw foxes',
    paramValues,
    cleanupPolicy: 'manual',
  })
  expect(files).toHaveLength(2)
  expect(server.requests.at(-1)!.body).toMatchObject({
    sequential_image_generation: 'auto',
    sequential_image_generation_options: { max_images: 2 },
    watermark: false,
    size: '2K',
  })
})

it('a picture outlives the window that asked for it, unless the page stops it', async () => {
  const { server, addModel } = await testImages()
  const uniqueModelId = addModel('gpt-image-1') as UniqueModelId
  server.serve('/v1/images/generations', openai(FOX.toString('base64')))
  const payload = {
    uniqueModelId,
    prompt: 'Draw a fox',
    paramValues: {},
    cleanupPolicy: 'delete_when_unreferenced' as const,
  }
  const ask = (requestId: string, senderId: string | null) =>
    aiImageHandlers['ai.image.generate']({ requestId, payload }, { senderId })
  const { files } = await ask('1', 'closed meanwhile')
  expect(fileEntryService.getById(files[0]!.id).cleanupPolicy).toBe('manual')

  const stopped = ask('2', null)
  await aiImageHandlers['ai.image.abort']({ requestId: '2' }, { senderId: null })
  await expect(stopped).rejects.toMatchObject({ data: { name: 'AbortError' } })
  expect(fileEntryService.findMany({ origin: 'internal' })).toHaveLength(1)
})

async function testService({ preset, model, host = '' }: Pick<Service, 'preset' | 'model' | 'host'>) {
  const test = await testImages()
  const baseUrl = test.server.url + host
  const presets = providerRegistryService.getProviderPreset(preset, ['endpointConfigs'], preset)
  const uniqueModelId = test.addModel(model, {
    provider: {
      providerId: preset,
      presetProviderId: preset,
      endpointConfigs: Object.fromEntries(
        Object.keys(presets.endpointConfigs ?? {}).map((type) => [type, { baseUrl }]),
      ),
      defaultChatEndpoint: undefined,
    },
  })
  return { ...test, uniqueModelId }
}

it.each(SERVICES)('$preset says in its own words why $model draws nothing', async (service) => {
  const { server, ai, uniqueModelId } = await testService(service)
  const draw = () => ai.generateImage({ uniqueModelId, prompt: 'Draw a fox', cleanupPolicy: 'manual' })
  for (const refusal of [{ error: { message: 'No credit left' }, data: [] }, Buffer.from('No credit left')]) {
    server.serve(service.path, refusal)
    await expect(draw()).rejects.toThrow(/No credit left$/)
  }
})

describe('a picture is stored and changed by', () => {
  it.each(SERVICES)('$preset: $model', async (service) => {
    const { path, answer, editPath = path, cannotEdit, isContentOnly, task } = service
    const { server, ai, uniqueModelId, readFile } = await testService(service)
    const draw = async (picture: string, inputImages?: string[]) => {
      server.serve(path, answer(picture))
      server.serve(editPath, answer(picture))
      if (task) server.serve(task[0], task[1](picture))
      const { files } = await ai.generateImage({
        uniqueModelId,
        prompt: 'Draw a fox',
        mode: inputImages ? 'edit' : 'generate',
        inputImages,
        cleanupPolicy: 'manual',
      })
      expect(files).toHaveLength(1)
      expect(Buffer.from(await readFile(files[0]!))).toEqual(FOX)
    }
    const base64 = FOX.toString('base64')
    await draw(base64)
    if (!isContentOnly) {
      await draw(`data:image/png;base64,${base64}`)
      await draw(`${server.url}/fox.png`)
    }
    if (cannotEdit) return
    server.requests.length = 0
    await draw(base64, [`data:image/png;base64,${base64}`])
    const sent = JSON.stringify(server.requests.find((request) => request.method === 'POST')!.body)
    expect(sent.includes(base64) || sent.includes('PNG')).toBe(true)
  })
})
