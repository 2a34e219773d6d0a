import type { Provider } from '@shared/data/provider'
import { expect, it } from 'vitest'

import { listServices } from './services'

it.each([
  ['gpt', 'openai'],
  ['Claude', 'anthropic'],
  ['google', 'gemini'],
  ['open ai', 'openai'],
])('finds "%s" as %s', (typed, id) => {
  const providers = ['anthropic', 'gemini', 'ollama', 'openai'].map(
    (name) => ({ id: name, name, presetProviderId: name, defaultChatEndpoint: 'any' }) as unknown as Provider,
  )
  expect(listServices(providers, typed).map((provider) => provider.id)).toEqual([id])
})
