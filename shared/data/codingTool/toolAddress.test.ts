import { expect, it } from 'vitest'

import { toToolAddress } from './toolAddress'

it.each([
  ['opencode', 'http://0.0.0.0:23333', 'http://127.0.0.1:23333/v1'],
  ['openai-codex', 'https://api.example.com/v1/', 'https://api.example.com/v1'],
  ['kimi-code', 'https://api.example.com/v4', 'https://api.example.com/v4'],
  ['claude-code', 'http://[::]:23333/', 'http://127.0.0.1:23333'],
  ['claude-code', 'https://api.example.com/anthropic/v1', 'https://api.example.com/anthropic'],
  ['gemini-cli', 'https://api.example.com/v1beta', 'https://api.example.com'],
] as const)('gives %s for %s the address %s', (tool, address, expected) => {
  expect(toToolAddress(tool, address)).toBe(expected)
})
