import { mainProcess } from '@renderer/services/testing'

import { DEFAULT_API_FEATURES } from '@shared/data/provider'
import type { CliConfigFile, CliConfigWrite } from '@shared/ipc/codingTools'
import { beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

import { renderPage } from '@renderer/shell/testing'

import { CodePage } from './CodePage'

const mine = '{\n  // by hand\n  "env": { "ANTHROPIC_AUTH_TOKEN": "sk-mine" }\n}\n'
const provider = {
  id: 'my-service',
  name: 'My service',
  endpointConfigs: { 'anthropic-messages': { baseUrl: 'https://api.example.com' } },
  defaultChatEndpoint: 'anthropic-messages',
  apiKeys: [],
  authType: 'api-key',
  serverTools: [],
  apiFeatures: DEFAULT_API_FEATURES,
  settings: {},
  isEnabled: true,
}
const model = {
  id: 'my-service::model-1',
  providerId: 'my-service',
  apiModelId: 'model-1',
  name: 'Model 1',
  capabilities: [],
  contextWindow: 128_000,
  isEnabled: true,
  isHidden: false,
  supportsStreaming: true,
}

let file: CliConfigFile
let refuse: () => { success: false; message: string; reason?: 'changed' } | undefined

beforeEach(() => {
  file = { target: 'claude-settings', path: '/home/me/.claude/settings.json', content: mine }
  refuse = () => undefined
  mainProcess.serve('GET', '/providers', () => [provider])
  mainProcess.serve('GET', '/providers/my-service', () => provider)
  mainProcess.serve('GET', '/providers/my-service/api-keys', () => ({
    keys: [{ id: 'k', key: 'sk-service', isEnabled: true }],
  }))
  mainProcess.serve('GET', '/models', () => [
    model,
    { ...model, id: 'my-service::model-2', apiModelId: 'model-2', contextWindow: 64_000 },
  ])
  mainProcess.serve('GET', '/models/my-service::model-1', () => model)
  mainProcess.answer('binary.get_tool_snapshots', () => ({}))
  mainProcess.answer('code_cli.read_config', () => ({ files: [file] }))
  mainProcess.answer('code_cli.write_config', ({ files, isManaged }: CliConfigWrite) => {
    const refusal = refuse()
    if (refusal) return refusal
    expect(files[0]!.basedOn).toBe(file.content)
    const { original = file.content } = file
    file = { ...file, content: files[0]!.content, ...(isManaged ? { original } : { original: undefined }) }
    return { success: true }
  })
  mainProcess.setPreference('feature.code_cli.tools', {
    'claude-code': {
      providers: { 'my-service': { modelId: 'my-service::model-1', config: {} } },
      currentProviderId: null,
    },
  })
})

const open = () => renderPage(CodePage, { url: '/app/code' })
const theSwitch = () => page.getByRole('switch', { name: 'My service' })
const current = () => mainProcess.preferences['feature.code_cli.tools']['claude-code']?.currentProviderId

it('switches a provider on and off, and leaves the file as the person had written it', async () => {
  // The tool writes its file between our reading and our writing.
  refuse = () => {
    refuse = () => undefined
    file = { ...file, content: mine.replace('{\n', '{\n  "theme": "dark",\n') }
    return { success: false, message: 'It has changed', reason: 'changed' }
  }
  await open()
  await theSwitch().click()
  await vi.waitFor(() => expect(current()).toBe('my-service'))
  expect(JSON.parse(file.content!)).toEqual({
    theme: 'dark',
    env: {
      ANTHROPIC_AUTH_TOKEN: 'sk-service',
      ANTHROPIC_BASE_URL: 'https://api.example.com',
      ANTHROPIC_MODEL: 'model-1',
      CLAUDE_CODE_MAX_CONTEXT_TOKENS: '128000',
    },
  })
  await theSwitch().click()
  await vi.waitFor(() => expect(current()).toBeNull())
  expect(file.content).toBe(mine.replace('{\n', '{\n  "theme": "dark",\n'))
})

it('stays off when the files can’t be written', async () => {
  refuse = () => ({ success: false, message: 'The disk is full' })
  await open()
  await theSwitch().click()
  await expect.element(page.getByText(/The disk is full/)).toBeVisible()
  await expect.element(theSwitch()).not.toBeChecked()
  expect([current(), file.content]).toEqual([null, mine])
})

it('knows its own files again when each kind of work has a model of its own', async () => {
  const env = { ANTHROPIC_DEFAULT_OPUS_MODEL: 'model-1', ANTHROPIC_DEFAULT_HAIKU_MODEL: 'model-2' }
  const connection = { ANTHROPIC_AUTH_TOKEN: 'sk-service', ANTHROPIC_BASE_URL: 'https://api.example.com' }
  file = { ...file, content: JSON.stringify({ env: { ...env, ...connection } }), original: mine }
  mainProcess.setPreference('feature.code_cli.tools', {
    'claude-code': {
      // The one model that was chosen before is kept.
      providers: { 'my-service': { modelId: 'my-service::model-1', config: { env } } },
      currentProviderId: 'my-service',
    },
  })
  await open()
  await page.getByRole('button', { name: /Model and options.*My service/ }).click()
  await page.getByRole('button', { name: 'Advanced settings' }).click()
  await expect.element(page.getByText(/sk-service/)).toBeVisible()
  // The smallest has to do with what the others hand it.
  await expect.element(page.getByText(/CLAUDE_CODE_MAX_CONTEXT_TOKENS.*64000/)).toBeVisible()
  expect(page.getByRole('dialog').getByRole('alert').elements()).toEqual([])
})

it('takes a provider out of the files that was removed in the settings', async () => {
  file = { ...file, content: '{"env": {"ANTHROPIC_AUTH_TOKEN": "sk-gone"}}', original: mine }
  mainProcess.setPreference('feature.code_cli.tools', {
    'claude-code': { providers: {}, currentProviderId: 'gone' },
  })
  await open()
  await page.getByRole('button', { name: 'Turn off' }).click()
  await vi.waitFor(() => expect([current(), file.content]).toEqual([null, mine]))
})

it('asks about the start of another tool while one is still being installed', async () => {
  mainProcess.answer('code_cli.get_available_terminals', () => [])
  mainProcess.answer('code_cli.run', () => new Promise(() => {}))
  const entry = { folder: '/home/me/work', providers: {}, currentProviderId: null }
  mainProcess.setPreference('feature.code_cli.tools', { 'claude-code': entry, 'openai-codex': entry })
  const dialog = page.getByRole('dialog')
  const start = dialog.getByRole('button', { name: 'Start' })
  await open()
  await page.getByRole('button', { name: 'Start' }).click()
  await start.click()
  await dialog.getByRole('button', { name: 'Close' }).first().click()
  await page.getByRole('button', { name: /Codex/ }).click()
  await page.getByRole('button', { name: 'Start' }).click()
  await expect.element(start).toBeEnabled()
})
