import { rememberSecrets } from '@shared/utils/secretValues'
import { expect, it } from 'vitest'

import { renderValue } from '../../core/renderValue'
import { hideSecrets } from '@shared/utils/hideSecrets'
import type { ProviderSettings } from '../providers/providerSettings'
import { hideKeys } from './hideKeys'

const KEY = 'team+pass/~ 42é?"x"'
const base64 = (text: string) => Buffer.from(text).toString('base64')
const SPELLINGS = [
  KEY,
  encodeURIComponent(KEY),
  new URLSearchParams({ '': KEY }).toString().slice(1),
  JSON.stringify(KEY),
  JSON.stringify(JSON.stringify(KEY)),
  base64(KEY),
  base64(`me:${KEY}`),
  base64(`user:${KEY}:more`),
  Buffer.from(`a${KEY}`).toString('base64url'),
]

it.each<ProviderSettings>([
  { headers: { 'X-Team-Pass': KEY } },
  { headers: { Authorization: `Bearer ${KEY}` } },
  { apiKey: KEY },
  { baseURL: `https://me:${encodeURIComponent(KEY)}@ai.example/v1` },
])('takes out of an error what the service repeats of %j', (settings) => {
  const error = Object.assign(new Error(`Refused: ${SPELLINGS.join(' | ')}`), {
    responseBody: SPELLINGS.join(' '),
    responseHeaders: { echo: base64(KEY) },
  })
  hideKeys(error, settings)
  const shown = error.message + error.stack + JSON.stringify(Object.entries(error))
  for (const spelling of SPELLINGS) expect(shown).not.toContain(spelling.replaceAll('=', ''))
  expect(error.message).toBe('Refused: *** | *** | *** | "***" | "\\"***\\"" | *** | *** | *** | ***')
})

it('leaves the word that a service of this computer takes for a key', () => {
  const error = new Error('Is ollama running?')
  const settings = { apiKey: 'ollama', headers: { Authorization: 'Bearer ollama' } }
  expect(hideKeys(error, settings).message).toBe('Is ollama running?')
})

it('leaves what a program says of itself', () => {
  const headers = { 'User-Agent': 'Vorelith/1.0', 'Content-Type': 'application/json', 'X-Title': 'Vorelith' }
  const text = 'Vorelith/1.0 must send application/json'
  expect(hideKeys(new Error(text), { headers }).message).toBe(text)
})

it('keeps what the database seals out of logs, and leaves the words around it', () => {
  rememberSecrets([{ id: '0198c0de-0000-7000-8000-000000000001', key: 'swordfish' }])
  rememberSecrets({
    MY_VALUE: 'blue-42-horse',
    HOME: '/home/anna',
    NODE_ENV: 'production',
    REGION: 'us-east-1',
  })
  const text =
    'swordfish, blue-42-horse in production at /home/anna, us-east-1, 0198c0de-0000-7000-8000-000000000001'
  expect(hideSecrets(renderValue(text))).toBe(
    '***, *** in production at /home/anna, us-east-1, 0198c0de-0000-7000-8000-000000000001',
  )
})
