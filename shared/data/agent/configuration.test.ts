import { expect, it } from 'vitest'

import { sanitizeAgentConfiguration } from './configuration'

it.each([
  [null, { invalidKeys: [] }],
  [['avatar'], { invalidKeys: ['<root>'] }],
  [
    { avatar: '🤖', max_turns: 'many', env_vars: { A: 1, B: 2 } },
    { data: { avatar: '🤖' }, invalidKeys: ['max_turns', 'env_vars'] },
  ],
])('keeps what is valid of the configuration %j', (raw, expected) => {
  expect(sanitizeAgentConfiguration(raw)).toEqual(expected)
})
