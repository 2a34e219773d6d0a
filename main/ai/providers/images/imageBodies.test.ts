import { describe, expect, it } from 'vitest'

import { buildRequestBody } from './dashScope'
import { withGoogleImageOptions } from './googleImageOptions'
import type { ImageSubmitInput } from './ImageTaskTransport'
import { buildRequestParams } from './ppio'
import { buildDoubaoBody } from './serviceModels'

/** What the services want to hear, where it isn't what the user has set. */

const file = (data: string) => ({ type: 'file' as const, mediaType: 'image/png', data })
const submit = (input: Partial<ImageSubmitInput>): ImageSubmitInput => ({
  modelId: 'wire-id',
  providerParams: {},
  ...input,
})

it.each<[string, Partial<ImageSubmitInput>, object]>([
  ['qwen-image', { prompt: 'a fox', n: 1 }, { input: { prompt: 'a fox' } }],
  [
    'qwen-image',
    { prompt: 'a fox', n: 2, size: '1024x768', providerParams: { promptExtend: false, negativePrompt: '' } },
    { input: { prompt: 'a fox' }, parameters: { size: '1024*768', n: 2, prompt_extend: false } },
  ],
  ['wan2.5-t2i-preview', { prompt: 'a fox' }, { input: { prompt: 'a fox' } }],
  [
    'qwen-image-max-2025-12-30',
    { prompt: 'a fox' },
    { input: { messages: [{ role: 'user', content: [{ text: 'a fox' }] }] } },
  ],
  [
    'qwen-image-edit',
    { prompt: '', files: [file('AA'), file('data:image/jpeg;base64,BB')] },
    {
      input: {
        messages: [
          {
            role: 'user',
            content: [{ image: 'data:image/png;base64,AA' }, { image: 'data:image/jpeg;base64,BB' }],
          },
        ],
      },
    },
  ],
  [
    'wanx2.1-imageedit',
    { size: '1x1', files: [file('AA')], mask: file('BB'), providerParams: { function: 'inpaint' } },
    {
      input: {
        function: 'inpaint',
        base_image_url: 'data:image/png;base64,AA',
        mask_image_url: 'data:image/png;base64,BB',
      },
    },
  ],
  ['qwen-mt-image', { seed: 3, files: [file('AA')] }, { input: { image_url: 'data:image/png;base64,AA' } }],
])('DashScope asks %s with %j', (id, input, body) => {
  expect(buildRequestBody(submit(input), { id })).toEqual({ model: 'wire-id', ...body })
})

it.each<[string, string, Partial<ImageSubmitInput>, Record<string, unknown>, object]>([
  [
    'jimeng-txt2img-v3.1',
    'generate',
    { prompt: 'a fox' },
    { size: '1024x0', addWatermark: false },
    { prompt: 'a fox', use_pre_llm: true, seed: -1 },
  ],
  [
    'hunyuan-image-3',
    'generate',
    { prompt: 'a fox' },
    { size: '1280x720' },
    { prompt: 'a fox', size: '1280*720', seed: -1, watermark: false },
  ],
  ['seedream-4.5', 'edit', { files: [file('AA')] }, {}, { image: ['AA'] }],
  ['seedream-4.0', 'edit', { files: [file('AA')] }, {}, { images: ['data:image/png;base64,AA'] }],
  ['unheard-of', 'generate', { prompt: 'a fox' }, { size: '1x1' }, { prompt: 'a fox' }],
])('PPIO asks %s to %s with %j and %j', (id, mode, input, painting, params) => {
  expect(buildRequestParams(submit(input), painting, { id, mode })).toMatchObject(params)
})

it('Seedream gets what it takes, and nothing else', () => {
  const aihubmix = { addWatermark: false, maxImages: 4, responseFormat: 'odd', imageResolution: '2K' }
  const options = { prompt: 'a fox', n: 16, providerOptions: { aihubmix } }
  const body = { model: 'm', prompt: 'a fox', response_format: 'url', watermark: false }
  expect(buildDoubaoBody('m', options)).toEqual({ ...body, size: '2K' })
  expect(buildDoubaoBody('m', { ...options, size: '1024x1024' })).toEqual(body)
})

describe('Google behind a gateway', () => {
  it('hears of sizes as ratios, and the user has the last word', async () => {
    const given: unknown[] = []
    const model = { doGenerate: async (options: unknown) => void given.push(options) } as never
    const options = {
      size: '1920x1080',
      providerOptions: {
        gate: { personGeneration: 'ALLOW_ALL', resolution: '2k' },
        google: { aspectRatio: '1:1' },
      },
    } as never
    await withGoogleImageOptions(model, 'gate', true).doGenerate(options)
    expect(given[0]).toMatchObject({
      size: undefined,
      aspectRatio: '16:9',
      providerOptions: {
        google: {
          aspectRatio: '1:1',
          personGeneration: 'allow_all',
          imageConfig: { aspectRatio: '16:9', imageSize: '2K' },
        },
      },
    })
  })
})
