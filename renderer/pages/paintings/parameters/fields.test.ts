import type { ImageGenerationSupport } from '@shared/data/model'
import { expect, it } from 'vitest'

import { deriveChipLabel, imageGenerationToFields, paramsSummary, resetParams, resolveRatio } from './fields'

const supports: ImageGenerationSupport['modes'][string]['supports'] = {
  size: { type: 'enum', options: ['1024x1024', '1536x1024'], default: '1024x1024' },
  customSize: { type: 'size', minSide: 256, maxSide: 2048, pairedEnumKey: 'size' },
  numImages: { type: 'range', min: 1, max: 4 },
  addWatermark: { type: 'switch' },
  negativePrompt: { type: 'text', multiline: true },
}
const fields = imageGenerationToFields({ modes: { draw: { supports } } }, { mode: 'generate' })

it('makes a field of every kind of parameter, in the first mode when the wanted one is missing', () => {
  expect(fields.map(({ key, type, initialValue }) => [key, type, initialValue])).toEqual([
    ['size', 'select', '1024x1024'],
    ['customSize', 'customSize', undefined],
    ['numImages', 'slider', 1],
    ['addWatermark', 'switch', false],
    ['negativePrompt', 'textarea', undefined],
  ])
  const custom = { size: 'custom', customSize_width: 800, customSize_height: 400 }
  expect(resolveRatio(custom, fields)).toBe(2)
  expect(paramsSummary(custom, fields, String)).toBe('800×400 · 1')
  expect([fields[1]!.condition!(custom), fields[1]!.condition!({})]).toEqual([true, false])
})

it.each([
  ['ASPECT_16_9', 'ASPECT_16_9', '16:9'],
  ['Square (1024×1024)', '1024x1024', 'Square'],
  ['1024x1024', '1024x1024', '1024×1024'],
  ['Auto', 'auto', 'Auto'],
])('calls %s of the value %s %s', (label, value, short) => {
  expect(deriveChipLabel(label, value)).toBe(short)
})

it('sets anew what another model does not take, and keeps the rest', () => {
  const other = imageGenerationToFields({
    modes: {
      generate: {
        supports: {
          size: { type: 'enum', options: ['512x512'], default: '512x512' },
          numImages: { type: 'range', min: 1, max: 2 },
          negativePrompt: { type: 'text' },
        },
      },
    },
  })
  const params = { size: '1536x1024', numImages: 4, addWatermark: true, negativePrompt: 'rain' }
  expect(resetParams(params, fields, other)).toEqual({
    size: '512x512',
    numImages: 1,
    negativePrompt: 'rain',
  })
})
