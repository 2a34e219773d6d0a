import { expect, it } from 'vitest'

import { normalizeAgentTaskTemplate } from './agentTask'

it('reads what it can of an old template', () => {
  const system = { type: 'system' }
  expect(normalizeAgentTaskTemplate({ agentId: 'a', prompt: 'p', workspace: 5, reuseRevision: 1 })).toEqual({
    agentId: 'a',
    prompt: 'p',
    timeoutMinutes: 2,
    workspace: system,
  })
  for (const none of [null, 'a', { prompt: 'p' }, { agentId: 1, prompt: 'p' }]) {
    expect(normalizeAgentTaskTemplate(none)).toBeNull()
  }
})
