import { setTimeout as sleep } from 'node:timers/promises'

import { describe, expect, it, onTestFinished, vi } from 'vitest'

import type { FileEntry } from '@shared/data/file'
import { testAi } from '@tests/support/testAi'

import { providerRegistryService } from '../../data/provider/ProviderRegistryService'
import { fileEntryService } from '../../data/file/FileEntryService'
import { FileManager } from '../../files/FileManager'
import { JobManager } from '../../services/jobs/JobManager'
import { PowerService } from '../../services/power/PowerService'
import { SchedulerService } from '../../services/scheduler/SchedulerService'
import { ImageGenerationService } from './ImageGenerationService'

const FOX = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

async function testImages() {
  const more = { SchedulerService, PowerService, JobManager, FileManager, ImageGenerationService }
  const test = await testAi({ anyAddress: true }, more)
  test.server.serve('/fox.png', FOX)
  const readFile = async ({ id }: FileEntry) =>
    (await test.app.get('FileManager').read(id, { encoding: 'binary' })).content
  return { ...test, readFile }
}

/** Lets seconds pass in no time; requests take as long as they take. */
async function passTimeUntil(isDone: () => boolean): Promise<void> {
  for (let seconds = 0; !isDone(); seconds += 1) {
    if (seconds === 1_000) throw new Error('It never happened')
    await vi.advanceTimersByTimeAsync(1_000)
    await sleep(2)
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
    await passTimeUntil(() => polls() === 2)
    finish()
    let files: FileEntry[] = []
    void drawing.then((result) => (files = result.files))
    await passTimeUntil(() => files.length > 0)
    expect(Buffer.from(await readFile(files[0]!))).toEqual(FOX)
    expect({ submits: submits(), polls: polls() }).toEqual({ submits: 1, polls: 3 })
  })

  it('hears once that nobody wants the picture any more', async () => {
    const { draw, polls, cancels } = await testTasks()
    const stop = new AbortController()
    const drawing = draw(stop.signal)
    await passTimeUntil(() => polls() === 2)
    stop.abort()
    await expect(drawing).rejects.toMatchObject({ name: 'AbortError' })
    await passTimeUntil(() => cancels() > 0)
    expect(cancels()).toBe(1)
  })

  it('is paid once, also when the program ends meanwhile; the picture stays', async () => {
    const { app, draw, finish, submits, polls, cancels } = await testTasks()
    void draw().catch(() => {})
    await passTimeUntil(() => polls() === 2)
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
    preset: 'gemini',
    model: 'gemini-2.5-flash-image',
    path: '/v1beta/models/gemini-2.5-flash-image:generateContent',
    answer: gemini,
  },
]

describe('a picture is stored and changed by', () => {
  it.each(SERVICES)('$preset: $model', async (service) => {
    const { preset, model, path, answer, editPath = path, host = '', cannotEdit } = service
    const { server, ai, addModel, readFile } = await testImages()
    const baseUrl = server.url + host
    const presets = providerRegistryService.getProviderPreset(preset, ['endpointConfigs'], preset)
    const uniqueModelId = addModel(model, {
      provider: {
        providerId: preset,
        presetProviderId: preset,
        endpointConfigs: Object.fromEntries(
          Object.keys(presets.endpointConfigs ?? {}).map((type) => [type, { baseUrl }]),
        ),
        defaultChatEndpoint: undefined,
      },
    })
    const draw = async (picture: string, inputImages?: string[]) => {
      server.serve(path, answer(picture))
      server.serve(editPath, answer(picture))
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
    if (answer !== gemini) {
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
