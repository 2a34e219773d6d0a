import { CLI_CONFIG_FILE_SPECS, type CliConfigTarget, getCliConfigTargets } from '@shared/data/codingTool'
import type { Model } from '@shared/data/model'
import { CodeCli } from '@shared/data/preference'
import { DEFAULT_API_FEATURES, type Provider } from '@shared/data/provider'
import type { CliConfigFile } from '@shared/ipc/codingTools'
import { expect, it } from 'vitest'

import { createInitialDraft, loadInitialConfigDraft } from '../panel/configDraft'
import { clearFiles, connectFiles, readConnection, readOptions } from './changeFiles'
import { parseConfigFile } from './formats'
import { type ConfigBlob, sanitizeConfigBlob } from './options'
import { findAim } from './tools'

const baseUrl = 'https://api.example.com'
const provider: Provider = {
  id: 'my.service',
  name: 'My service',
  endpointConfigs: {
    'openai-chat-completions': { baseUrl },
    'openai-responses': { baseUrl },
    'anthropic-messages': { baseUrl: `${baseUrl}/anthropic` },
    'google-generate-content': { baseUrl: `${baseUrl}/gemini` },
  },
  defaultChatEndpoint: 'openai-chat-completions',
  apiKeys: [],
  authType: 'api-key',
  serverTools: [],
  apiFeatures: DEFAULT_API_FEATURES,
  settings: {},
  isEnabled: true,
}
const record = { endpointTypes: undefined, capabilities: [], contextWindow: 64_000 } as unknown as Model
const aimAt = (cliTool: CodeCli, model = 'maker/model-1', apiKey = 'sk-ours') =>
  findAim(cliTool, {
    provider,
    apiKey,
    model,
    modelLabel: 'Model 1',
    record,
    contextWindow: 64_000,
    writePrimaryModel: true,
  })

/** As they are read from the disk. */
const files = (cliTool: CodeCli, texts: Partial<Record<CliConfigTarget, string>> = {}): CliConfigFile[] =>
  getCliConfigTargets(cliTool).map((target) => ({
    target,
    path: CLI_CONFIG_FILE_SPECS[target].path,
    content: texts[target] ?? null,
  }))

/** What the main process hands out once it has kept the originals. */
const withOriginals = (now: CliConfigFile[], before: CliConfigFile[]) =>
  now.map((file, at) => ({ ...file, original: before[at]!.content }))

const handWritten: [CodeCli, ConfigBlob, Partial<Record<CliConfigTarget, string>>][] = [
  [
    'claude-code',
    { permissions: { defaultMode: 'plan' }, effortLevel: 'high' },
    {
      'claude-settings': `{
  // my own key, kept nowhere else
  "env": { "ANTHROPIC_AUTH_TOKEN": "sk-mine", "MY_NAME": "x", },
  "permissions": { "allow": ["Bash(ls:*)"], "defaultMode": "acceptEdits" },
}
`,
    },
  ],
  [
    'openai-codex',
    { permissionMode: 'auto', reasoningEffort: 'low', goalMode: true, disableResponseStorage: true },
    {
      'codex-config': `# the good one
model = "gpt-5" # really
approval_policy = "never"

[model_providers.mine]
name = "Mine"
base_url = "http://localhost:1/v1"

[projects."/home/me/a b"]
trust_level = "trusted"
`,
      'codex-auth': '{"auth_mode": "chatgpt", "tokens": {"id_token": "t"}, "OPENAI_API_KEY": null}',
    },
  ],
  [
    'opencode',
    { permissionMode: 'ask', autoCompact: true },
    {
      'opencode-config':
        '{\n  "theme": "dark", // at night\n  "model": "mine/a",\n  "provider": {"mine": {}}\n}',
    },
  ],
  [
    'gemini-cli',
    { general: { defaultApprovalMode: 'auto_edit', vimMode: true } },
    {
      'gemini-env': '# mine\nexport GEMINI_API_KEY="sk-mine"\nOTHER=\'two\nlines\'\n',
      'gemini-settings': '{"model": {"name": "own", "maxSessionTurns": 3}, "ui": {"theme": "x"}}',
    },
  ],
  [
    'qwen-code',
    { tools: { approvalMode: 'plan' } },
    {
      'qwen-settings':
        '{"model": {"name": "own", "x": 1}, "modelProviders": {"openai": [{"id": "own", "envKey": "MY_KEY"}]}, "env": {"MY_KEY": "sk-mine"}}',
    },
  ],
  [
    'kimi-code',
    { default_permission_mode: 'auto', thinking: { enabled: true } },
    {
      'kimi-config':
        'default_model = "mine" # own\ntelemetry = false\n\n[models.mine]\nprovider = "p"\nmodel = "m"\nmax_context_size = 5\n',
    },
  ],
]

it.each(handWritten)('points %s at a model, and leaves what the person had written', (tool, blob, texts) => {
  const before = files(tool, texts)
  const on = connectFiles(tool, before, aimAt(tool), blob)
  expect(readConnection(tool, on)).toEqual({
    baseUrl:
      { 'claude-code': `${baseUrl}/anthropic`, 'gemini-cli': `${baseUrl}/gemini` }[tool as string] ??
      `${baseUrl}/v1`,
    apiKey: 'sk-ours',
    model: 'maker/model-1',
  })
  expect(readOptions(tool, on)).toEqual(sanitizeConfigBlob(tool, blob))

  // Another provider's model takes the place of the first, and the tool writes something of its own.
  const again = connectFiles(tool, on, aimAt(tool, 'model-2', 'sk-other'), {})
  expect(JSON.stringify(again)).not.toContain('model-1')
  const off = clearFiles(tool, withOriginals(again, before))
  expect(off.map(({ content }) => content)).toEqual(before.map(({ content }) => content))
})

it.each(handWritten)(
  'puts back the values of %s when the files have grown meanwhile',
  (tool, blob, texts) => {
    const before = files(tool, texts)
    const on = connectFiles(tool, before, aimAt(tool), blob).map((file) => {
      const isToml = CLI_CONFIG_FILE_SPECS[file.target].language === 'toml'
      if (isToml) return { ...file, content: `${file.content}\n[new]\nkey = 1\n` }
      if (file.target === 'gemini-env') return { ...file, content: `${file.content}NEW=1\n` }
      return { ...file, content: file.content!.replace('{', '{"new": 1,') }
    })
    for (const { target, content } of clearFiles(tool, withOriginals(on, before))) {
      const { new: grown, NEW: added, ...rest } = parseConfigFile(target, content!)
      expect(grown ?? added).toBeDefined()
      expect(rest).toEqual(parseConfigFile(target, texts[target]!))
    }
  },
)

it('keeps the rules by which OpenCode asks the person', () => {
  const rules = '{"permission":{"bash":"ask"}}'
  const before = files('opencode', { 'opencode-config': rules })
  const permissionIn = ([file]: CliConfigFile[]) => parseConfigFile(file!.target, file!.content!).permission
  const on = connectFiles('opencode', before, aimAt('opencode'), { autoCompact: true })
  expect(permissionIn(on)).toEqual({ bash: 'ask' })
  const stricter = connectFiles('opencode', on, aimAt('opencode'), { permissionMode: 'deny' })
  expect(permissionIn(stricter)).toBe('deny')
  expect(clearFiles('opencode', withOriginals(stricter, before))[0]!.content).toBe(rules)
})

it('keeps the rules by which Codex asks the person', () => {
  const rules = 'approval_policy = "untrusted" # ask me\n'
  const before = files('openai-codex', { 'codex-config': rules })
  const approvalIn = ([file]: CliConfigFile[]) =>
    parseConfigFile(file!.target, file!.content!).approval_policy
  const on = connectFiles('openai-codex', before, aimAt('openai-codex'), {})
  expect(approvalIn(on)).toBe('untrusted')
  const chosen = connectFiles('openai-codex', on, aimAt('openai-codex'), { permissionMode: 'auto' })
  expect(approvalIn(chosen)).toBe('on-request')
  for (const now of [on, chosen]) {
    expect(clearFiles('openai-codex', withOriginals(now, before))[0]!.content).toBe(rules)
  }
})

it('begins with what the person had chosen in the tool', async () => {
  const settings = '{"privacy": {"usageStatisticsEnabled": false}, "general": {"vimMode": true}}'
  const tools = {
    cliTool: 'gemini-cli' as const,
    build: (_: unknown, given: readonly CliConfigFile[]) => Promise.resolve(given),
    matches: () => Promise.resolve(true),
  }
  const load = (config: ConfigBlob) => {
    const seed = createInitialDraft('gemini-cli', { modelId: null, config })
    return loadInitialConfigDraft(seed, files('gemini-cli', { 'gemini-settings': settings }), false, tools)
  }
  expect((await load({})).config).toEqual(JSON.parse(settings))
  const chosen = { general: { vimMode: true } }
  expect((await load(chosen)).config).toEqual(chosen)
})

it('leaves no file where there was none', () => {
  const before = files('openai-codex')
  const on = connectFiles('openai-codex', before, aimAt('openai-codex'), {})
  expect(on.every(({ content }) => content)).toBe(true)
  expect(clearFiles('openai-codex', withOriginals(on, before)).map(({ content }) => content)).toEqual([
    null,
    null,
  ])
})

it('keeps a sign-in that came after the provider', () => {
  const before = files('openai-codex')
  const [config, auth] = withOriginals(
    connectFiles('openai-codex', before, aimAt('openai-codex'), {}),
    before,
  )
  const signedIn = '{"auth_mode":"chatgpt","OPENAI_API_KEY":null,"tokens":{"id_token":"t"}}'
  const [, after] = clearFiles('openai-codex', [config!, { ...auth!, content: signedIn }])
  expect(after!.content).toBe(signedIn)
})

it.each([
  ['codex-config', 'key = "sk-secret\nnext = 1', 'invalid TOML in line 1, column 16'],
  ['claude-settings', '{"key": "sk-secret" "x"', 'invalid JSONC (3 parse error(s))'],
  ['claude-settings', '["sk-secret"]', 'invalid JSONC root: expected an object'],
] as const)('says where %s is damaged, and nothing of its text', (target, text, message) => {
  expect(() => parseConfigFile(target, text, '/file')).toThrow(
    `Failed to parse ${CLI_CONFIG_FILE_SPECS[target].label} at /file: ${message}`,
  )
})
