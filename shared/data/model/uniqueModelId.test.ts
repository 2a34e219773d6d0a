import { expect, it } from 'vitest'

import { createUniqueModelId, isUniqueModelId, parseUniqueModelId } from './uniqueModelId'

it.each([
  ['ollama', 'qwen3:8b', 'ollama::qwen3:8b'],
  ['silicon', 'Qwen/Qwen3-8B', 'silicon::Qwen/Qwen3-8B'],
  ['a', 'b::c', 'a::b::c'],
  // Servers on Windows name a model by its file.
  ['llama', String.raw`C:\models\llama-3.gguf`, String.raw`llama::C:\models\llama-3.gguf`],
])('%s and %s are %s, and back', (providerId, modelId, id) => {
  expect(createUniqueModelId(providerId, modelId)).toBe(id)
  expect(parseUniqueModelId(id)).toEqual({ providerId, modelId })
})

it.each([
  ['', '', 'providerId cannot be empty'],
  ['a::b', 'c', 'providerId cannot contain "::": a::b'],
  ['a', '', 'modelId cannot be empty'],
  ['a', 'b#c?', 'modelId cannot contain reserved route character "?": b#c?'],
])('refuses "%s" and "%s"', (providerId, modelId, message) => {
  expect(() => createUniqueModelId(providerId, modelId)).toThrow(message)
})

it('knows what is no unique id', () => {
  expect(['::a', 'a::', 'a:b', '', null].filter(isUniqueModelId)).toEqual([])
  expect(() => parseUniqueModelId('gpt-4o')).toThrow('gpt-4o')
})
