import { expect, it } from 'vitest'

import { hideInAddresses, secretsInAddresses } from './addressSecrets'

const ID = '0198c0de-1f2a-7000-8000-5b7c9d1e3f00'

// An address, what is shown of it, and the keys that are hidden wherever else they turn up.
it.each<[string, string, string[]?]>([
  ['https://host/token-abc123/v1', 'https://host/***/v1', ['token-abc123']],
  ['https://host/a8Kd93jfLs0Qm2Xz/v1/chat', 'https://host/***/v1/chat', ['a8Kd93jfLs0Qm2Xz']],
  ['https://host/9f86d081884c7d659a2feaa0c55ad015', 'https://host/***', ['9f86d081884c7d659a2feaa0c55ad015']],
  ['https://anna:p%40ss@host:8080/v1', 'https://***@host:8080/v1', ['p%40ss', 'p@ss']],
  ['socks5://hunter2@host', 'socks5://***@host', ['hunter2']],
  ['http://anna:a/b?c#d@host:1', 'http://***@host:1'],
  ['https://host/v1?key=abc&alt=sse#more', 'https://host/v1?key=***&alt=***#more', ['abc']],
  ['https://host/?a8Kd93jfLs0Qm2Xz', 'https://host/?***', ['a8Kd93jfLs0Qm2Xz']],
  ['See "https://host/v1?a=b", then go on', 'See "https://host/v1?a=***", then go on'],
  // Whoever enters such an address may mean a key; in all others it is an id.
  [`https://host/${ID}/v1`, `https://host/${ID}/v1`, [ID]],
  ...[
    'https://host:8080/@anna/v1beta1/models/gemini-2.5-flash-preview-09-2025:streamGenerateContent',
    'http://[::1]:80/@anna/v1/models/claude-3-5-sonnet-20241022-v2:0',
    'https://host/Qwen/Qwen3-Coder-480B-A35B-Instruct/key-value/token-count/authentication',
    'https://host/backups/20261231T235959Z/ChatCompletionMessageParam2.html',
    'file:///home/anna/a8Kd93jfLs0Qm2Xz',
    'anna@host.example has no address',
  ].map((ordinary): [string, string] => [ordinary, ordinary]),
])('shows %s as %s', (text, shown, secrets = []) => {
  expect(hideInAddresses(text)).toBe(shown)
  expect(secretsInAddresses(text)).toEqual(secrets)
})
