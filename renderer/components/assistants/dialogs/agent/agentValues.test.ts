import type { Agent } from '@shared/data/agent'
import { expect, it } from 'vitest'

import { type AgentValues, diffAgent, valuesOfAgent } from './agentValues'

const agent = {
  name: 'Ann',
  instructions: '',
  model: 'a::b',
  mcps: [],
  knowledgeBaseIds: [],
  configuration: { env_vars: { KEY: 'a=b' } },
} as unknown as Agent

it.each<[string, Partial<AgentValues>, object | null]>([
  ['nothing', {}, null],
  ['no blank name', { name: '  ' }, null],
  ['one model alone', { planModel: 'c::d' }, { planModel: 'c::d' }],
  ['the heartbeat, which was off', { hasHeartbeat: true }, { configuration: { heartbeat_enabled: true } }],
  [
    'variables by line, and none that is half written',
    { envVars: 'KEY=a=b\nOTHER=1\nHAL' },
    { configuration: { env_vars: { KEY: 'a=b', OTHER: '1' } } },
  ],
  [
    'skills one by one',
    { skillIds: ['new'] },
    {
      skillUpdates: [
        { skillId: 'new', isEnabled: true },
        { skillId: 'old', isEnabled: false },
      ],
    },
  ],
])('stores %s', (_, changes, expected) => {
  const stored = valuesOfAgent(agent, ['old'])
  expect(diffAgent(stored, { ...stored, ...changes })).toEqual(expected)
})

it('takes away a limit of steps that no page shows', () => {
  const stored = valuesOfAgent(agent, [])
  expect(diffAgent(stored, { ...stored, avatar: '🦊' })?.configuration).toHaveProperty('max_turns', undefined)
})
