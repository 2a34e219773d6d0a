import { expect, it } from 'vitest'

import { buildParamsSchema, type ImageGenerationSupport, wireName } from './imageParams'

const support: ImageGenerationSupport = {
  modes: {
    generate: {
      supports: {
        size: { type: 'enum', options: ['1024x1024'] },
        numImages: { type: 'range', min: 1, max: 4 },
        customSize: { type: 'size', minSide: 256, maxSide: 2048 },
        unheardOf: { type: 'switch' },
      },
    },
  },
}

it.each<[Record<string, unknown>, Record<string, unknown>]>([
  [{ size: '1024x1024' }, { size: '1024x1024' }],
  [{ size: 'custom' }, { size: 'custom' }],
  [{ size: '1x1' }, {}],
  [{ numImages: 1 }, { numImages: 1 }],
  [{ numImages: 4 }, { numImages: 4 }],
  [{ numImages: 5 }, {}],
  [{ numImages: '' }, {}],
  [{ seed: 'text', style: 'vivid' }, { style: 'vivid' }],
  [{ seed: null }, {}],
  [{ customSize_width: 1024, customSize_height: 4096 }, { customSize_width: 1024 }],
  [{ vendorOnly: [1] }, { vendorOnly: [1] }],
])('of %j a model takes %j', (given, expected) => {
  expect(buildParamsSchema(support).parse(given)).toEqual(expected)
})

it('without support for the mode only the types count', () => {
  const params = { numImages: 9, seed: 'text', vendorOnly: 1 }
  expect(buildParamsSchema(support, 'edit').parse(params)).toEqual({ numImages: 9, vendorOnly: 1 })
  expect(buildParamsSchema(null).parse(params)).toEqual({ numImages: 9, vendorOnly: 1 })
})

it('names the parameters as services do', () => {
  expect([wireName('imageResolution'), wireName('addWatermark'), wireName('seed')]).toEqual([
    'size',
    'watermark',
    'seed',
  ])
})
