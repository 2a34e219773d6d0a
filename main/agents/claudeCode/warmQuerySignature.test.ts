import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { expect, it } from 'vitest'

import { createClaudeCodeWarmQuerySignature, normalizeForSignature } from './warmQuerySignature'

const sign = (options: object, credentials?: string, ids?: string[]) =>
  createClaudeCodeWarmQuerySignature(options as Options, credentials, ids)
const env = (variables: object) => ({ env: { PATH: '/bin', ...variables } })
const server = (name: string) => ({ mcpServers: { own: { type: 'sdk', name, instance: { name } } } })

it.each([
  ['members in another order', { a: 1, b: { c: 2, d: 3 } }, { b: { d: 3, c: 2 }, a: 1 }, true],
  ['another callback', { canUseTool: () => 1 }, { canUseTool: () => 2 }, true],
  ['another way to end it', { abortController: 1, cwd: '/' }, { abortController: 2, cwd: '/' }, true],
  ['a server of the same name', server('one'), server('one'), true],
  ['another server', server('one'), server('two'), false],
  ['another key of the account', env({ ANTHROPIC_API_KEY: 'a' }), env({ ANTHROPIC_API_KEY: 'b' }), true],
  ['other headers', env({ ANTHROPIC_CUSTOM_HEADERS: 'a' }), env({ ANTHROPIC_CUSTOM_HEADERS: 'b' }), false],
  ['another folder', { cwd: '/a' }, { cwd: '/b' }, false],
])('compares programs: %s', (_name, one, other, isSame) => {
  expect(sign(one) === sign(other)).toBe(isSame)
})

it('compares accounts and knowledge bases, and holds no key', () => {
  expect(sign({}, 'account', ['b', 'a'])).toBe(sign({}, 'account', ['a', 'b']))
  expect(sign({}, 'account')).not.toBe(sign({}, 'another'))
  expect(sign(env({ ANTHROPIC_CUSTOM_HEADERS: 'x-key: secret' }))).not.toContain('secret')
  const shared = { name: 'shared' }
  expect(normalizeForSignature({ one: shared, two: shared })).toEqual({ one: shared, two: '[circular]' })
})
