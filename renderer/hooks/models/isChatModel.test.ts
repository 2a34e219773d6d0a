import type { Model } from '@shared/data/model'
import { expect, it } from 'vitest'

import { isAgentModel, isChatModel } from './isChatModel'

it.each<[model: Partial<Model>, chats: boolean, works: boolean]>([
  [{ capabilities: ['function-call'], presetModelId: 'a' }, true, true],
  // Known to have no tools.
  [{ presetModelId: 'a' }, true, false],
  [{}, true, true],
  [{ providerId: 'claude-code', capabilities: ['function-call'], presetModelId: 'a' }, false, true],
  [{ capabilities: ['embedding'] }, false, false],
])('%j is offered to chats: %s, to agents: %s', (given, chats, works) => {
  const model = { providerId: 'mine', capabilities: [], ...given } as unknown as Model
  expect([isChatModel(model), isAgentModel(model)]).toEqual([chats, works])
})
