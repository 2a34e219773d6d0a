import type { CliConfigTarget } from '@shared/data/codingTool'
import { ENDPOINT_TYPE, type EndpointType, isReasoningModel, type Model } from '@shared/data/model'
import { CodeCli, isApiGatewayProviderId } from '@shared/data/preference'
import type { Provider } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'

import { findToolEndpoint } from './addresses'
import { BLOB_SPECS, type ConfigBlob, sanitizeConfigBlob } from './options'
import { asSettings, readPath, type Settings, type SettingsPath, takePaths, writePath } from './settings'

/**
 * What each coding tool wants in its files. The files belong to the person: a row names every place that we write to,
 * and nothing else of them is touched. `changeFiles.ts` does the work.
 */
export interface CliConfigAdapter {
  /** Every place that we write to, and those that would overrule it. */
  managed: (files: ToolFiles) => Partial<Record<CliConfigTarget, readonly SettingsPath[]>>
  /** Points the tool at a model. */
  connect: (files: ToolFiles, aim: Aim, blob: ConfigBlob) => ToolFiles
  applyOptions: (files: ToolFiles, blob: ConfigBlob) => ToolFiles
  readConnection: (files: ToolFiles) => CliConnection
  readOptions: (files: ToolFiles) => ConfigBlob
}

export type ToolFiles = Partial<Record<CliConfigTarget, Settings>>

/** The model that a tool is to use, and the way to it. */
export interface Aim {
  provider: Provider
  apiKey: string
  model: string
  modelLabel: string
  /** Absent when its record couldn't be read. */
  record?: Model
  endpoint: { type: EndpointType; baseUrl: string }
  /** False: the tool gets a model for each kind of work instead. */
  writePrimaryModel: boolean
}

export interface CliConnection {
  baseUrl?: string
  apiKey?: string
  model?: string
}

/** For a sentence about it; never with the key. */
export const describeConnection = ({ model, baseUrl }: CliConnection): string =>
  [model, baseUrl].filter(Boolean).join(' · ')

/** Begins the name of every entry that we make in a list of the person's own. */
export const ZENTRI_PROVIDER_PREFIX = 'zentri-'
const OURS = `${ZENTRI_PROVIDER_PREFIX}*`
const QWEN_KEY_NAME = 'ZENTRI_QWEN_API_KEY'

const entryName = ({ id }: Provider) => ZENTRI_PROVIDER_PREFIX + id.replace(/[^\w-]+/g, '-')

const asText = (value: unknown) => (typeof value === 'string' && value ? value : undefined)

type Change = readonly [path: SettingsPath, value: unknown]

const change = (files: ToolFiles, target: CliConfigTarget, ...changes: Change[]): ToolFiles => ({
  ...files,
  [target]: changes.reduce((result, [path, value]) => writePath(result, path, value), files[target] ?? {}),
})

/** Most tools have their options in the form in which we keep them. */
function sameForm(cliTool: CodeCli, target: CliConfigTarget) {
  const paths = BLOB_SPECS[cliTool]!.paths
  return {
    paths,
    applyOptions: (files: ToolFiles, blob: ConfigBlob): ToolFiles => ({
      ...files,
      [target]: takePaths(files[target] ?? {}, blob, paths),
    }),
    readOptions: (files: ToolFiles): ConfigBlob => sanitizeConfigBlob(cliTool, files[target]),
  }
}

// ---- Claude Code ------------------------------------------------------------------------------------------------

const claudeOptions = sameForm(CodeCli.CLAUDE_CODE, 'claude-settings')

const claude: CliConfigAdapter = {
  ...claudeOptions,
  managed: () => ({
    'claude-settings': [
      ...claudeOptions.paths,
      ['env', 'ANTHROPIC_BASE_URL'],
      ['env', 'ANTHROPIC_AUTH_TOKEN'],
      ['env', 'ANTHROPIC_MODEL'],
      // Would be sent along with the token.
      ['env', 'ANTHROPIC_API_KEY'],
    ],
  }),
  connect: (files, { endpoint, apiKey, model, writePrimaryModel }) =>
    change(
      files,
      'claude-settings',
      [['env', 'ANTHROPIC_BASE_URL'], endpoint.baseUrl || undefined],
      [['env', 'ANTHROPIC_AUTH_TOKEN'], apiKey || undefined],
      [['env', 'ANTHROPIC_MODEL'], writePrimaryModel ? model : undefined],
    ),
  readConnection: ({ 'claude-settings': settings }) => {
    const env = asSettings(settings?.env)
    return {
      baseUrl: asText(env.ANTHROPIC_BASE_URL),
      apiKey: asText(env.ANTHROPIC_AUTH_TOKEN),
      model: asText(env.ANTHROPIC_MODEL),
    }
  },
}

// ---- Codex ------------------------------------------------------------------------------------------------------

/** Each mode is two settings of Codex: what commands may touch, and when they are asked about. */
const CODEX_MODE_SETTINGS: Readonly<Record<string, readonly [sandbox: string, approval: string]>> = {
  'read-only': ['read-only', 'on-request'],
  auto: ['workspace-write', 'on-request'],
  'full-access': ['danger-full-access', 'never'],
}
/** Codex has only OpenAI's own service shorten long conversations, which it knows by this name. */
const REMOTE_COMPACTION_NAME = 'OpenAI'

const codex: CliConfigAdapter = {
  managed: ({ 'codex-auth': auth }) => ({
    'codex-config': [
      ['model'],
      ['model_provider'],
      ['model_providers', OURS],
      ['disable_response_storage'],
      ['model_reasoning_effort'],
      ['sandbox_mode'],
      ['approval_policy'],
      ['features', 'goals'],
    ],
    // Someone who has signed in since keeps that.
    'codex-auth': auth?.auth_mode === 'apikey' ? [['OPENAI_API_KEY'], ['auth_mode']] : [],
  }),
  connect(files, { provider, endpoint, apiKey, model }, { remoteCompaction }) {
    const name = entryName(provider)
    const entry = {
      name: remoteCompaction === true ? REMOTE_COMPACTION_NAME : provider.name,
      base_url: endpoint.baseUrl,
      wire_api: 'responses',
      requires_openai_auth: true,
    }
    const config = change(
      files,
      'codex-config',
      [['model'], model],
      [['model_provider'], name],
      [['model_providers', name], entry],
    )
    // The tokens of a sign-in stay in the file, unused.
    return change(config, 'codex-auth', [['auth_mode'], 'apikey'], [['OPENAI_API_KEY'], apiKey])
  },
  applyOptions(files, blob) {
    const [sandbox, approval] = CODEX_MODE_SETTINGS[String(blob.permissionMode)] ?? []
    return change(
      files,
      'codex-config',
      [['disable_response_storage'], blob.disableResponseStorage === true || undefined],
      [['features', 'goals'], blob.goalMode === true || undefined],
      [['model_reasoning_effort'], blob.reasoningEffort],
      [['sandbox_mode'], sandbox],
      [['approval_policy'], approval],
    )
  },
  readConnection({ 'codex-config': config = {}, 'codex-auth': auth = {} }) {
    const provider = readPath(config, ['model_providers', String(config.model_provider)])
    return {
      baseUrl: asText(asSettings(provider).base_url),
      apiKey: asText(auth.OPENAI_API_KEY),
      model: asText(config.model),
    }
  },
  readOptions({ 'codex-config': config = {} }) {
    const mode = Object.entries(CODEX_MODE_SETTINGS).find(
      ([, [sandbox, approval]]) => config.sandbox_mode === sandbox && config.approval_policy === approval,
    )
    const provider = asSettings(readPath(config, ['model_providers', String(config.model_provider)]))
    return sanitizeConfigBlob(CodeCli.OPENAI_CODEX, {
      permissionMode: mode?.[0],
      reasoningEffort: config.model_reasoning_effort,
      goalMode: readPath(config, ['features', 'goals']) === true || undefined,
      remoteCompaction: provider.name === REMOTE_COMPACTION_NAME || undefined,
      disableResponseStorage: config.disable_response_storage === true || undefined,
    })
  },
}

// ---- OpenCode ---------------------------------------------------------------------------------------------------

const OPEN_CODE_SCHEMA = 'https://opencode.ai/config.json'

/** The packages that OpenCode brings along, by the language of a service. */
const OPEN_CODE_PACKAGES: Partial<Record<EndpointType, string>> = {
  [ENDPOINT_TYPE.OPENAI_RESPONSES]: '@ai-sdk/openai',
  [ENDPOINT_TYPE.ANTHROPIC_MESSAGES]: '@ai-sdk/anthropic',
  [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT]: '@ai-sdk/google',
}

const openCode: CliConfigAdapter = {
  managed: () => ({
    'opencode-config': [['$schema'], ['model'], ['provider', OURS], ['permission'], ['compaction', 'auto']],
  }),
  connect(files, { provider, endpoint, apiKey, model, modelLabel, record }, blob) {
    const name = entryName(provider)
    const { extraHeaders } = provider.settings
    const limit = openCodeModelLimit(record)
    const entry = {
      npm: OPEN_CODE_PACKAGES[endpoint.type] ?? '@ai-sdk/openai-compatible',
      name: provider.name,
      options: { apiKey, baseURL: endpoint.baseUrl, ...(extraHeaders && { headers: extraHeaders }) },
      models: {
        [model]: {
          name: modelLabel || model,
          ...(limit && { limit }),
          ...(readPath(blob, ['env', 'OPENCODE_REASONING']) === 'true' &&
            buildOpenCodeModelOptions(endpoint.type, record)),
        },
      },
    }
    return change(
      files,
      'opencode-config',
      [['$schema'], OPEN_CODE_SCHEMA],
      [['model'], `${name}/${model}`],
      [['provider', name], entry],
    )
  },
  applyOptions: (files, blob) =>
    change(
      files,
      'opencode-config',
      [['permission'], blob.permissionMode],
      [['compaction', 'auto'], blob.autoCompact === true || undefined],
    ),
  readConnection({ 'opencode-config': config = {} }) {
    const [name = '', ...model] = (asText(config.model) ?? '').split('/')
    const options = asSettings(readPath(config, ['provider', name, 'options']))
    return {
      baseUrl: asText(options.baseURL),
      apiKey: asText(options.apiKey),
      model: asText(model.join('/')),
    }
  },
  readOptions({ 'opencode-config': config = {} }) {
    const [name = '', ...model] = (asText(config.model) ?? '').split('/')
    const isReasoning = readPath(config, ['provider', name, 'models', model.join('/'), 'reasoning']) === true
    return sanitizeConfigBlob(CodeCli.OPEN_CODE, {
      permissionMode: config.permission,
      autoCompact: readPath(config, ['compaction', 'auto']) === true || undefined,
      ...(isReasoning && { env: { OPENCODE_REASONING: 'true' } }),
    })
  },
}

export function openCodeModelLimit(
  record: Pick<Model, 'contextWindow' | 'maxOutputTokens'> | undefined,
): { context?: number; output?: number } | undefined {
  const { contextWindow: context, maxOutputTokens: output } = record ?? {}
  const isCount = (value: number | undefined) => Number.isInteger(value) && value! > 0
  const limit = { ...(isCount(context) && { context }), ...(isCount(output) && { output }) }
  return Object.keys(limit).length > 0 ? limit : undefined
}

function buildOpenCodeModelOptions(type: EndpointType, record: Model | undefined): Settings {
  if (type === ENDPOINT_TYPE.ANTHROPIC_MESSAGES)
    return { reasoning: true, options: { thinking: { type: 'enabled', budgetTokens: 10_000 } } }
  if (type === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT)
    return { reasoning: true, options: { thinkingConfig: { includeThoughts: true, thinkingBudget: -1 } } }
  return record && isReasoningModel(record) ? { reasoning: true, options: { reasoningEffort: 'medium' } } : {}
}

// ---- Gemini CLI -------------------------------------------------------------------------------------------------

const geminiOptions = sameForm(CodeCli.GEMINI_CLI, 'gemini-settings')

const gemini: CliConfigAdapter = {
  ...geminiOptions,
  managed: () => ({
    'gemini-env': [
      ['GEMINI_API_KEY'],
      ['GOOGLE_GEMINI_BASE_URL'],
      ['GOOGLE_GENAI_API_VERSION'],
      // Overrules the model of the settings.
      ['GEMINI_MODEL'],
    ],
    'gemini-settings': [...geminiOptions.paths, ['model', 'name'], ['security', 'auth', 'selectedType']],
  }),
  connect: (files, { provider, endpoint, apiKey, model }) =>
    change(
      change(
        files,
        'gemini-env',
        [['GEMINI_API_KEY'], apiKey || undefined],
        [['GOOGLE_GEMINI_BASE_URL'], endpoint.baseUrl || undefined],
        [['GOOGLE_GENAI_API_VERSION'], isApiGatewayProviderId(provider.id) ? 'v1beta' : undefined],
      ),
      'gemini-settings',
      [['model', 'name'], model],
      [['security', 'auth', 'selectedType'], 'gemini-api-key'],
    ),
  readConnection: ({ 'gemini-env': env = {}, 'gemini-settings': settings = {} }) => ({
    baseUrl: asText(env.GOOGLE_GEMINI_BASE_URL),
    apiKey: asText(env.GEMINI_API_KEY),
    model: asText(readPath(settings, ['model', 'name'])),
  }),
}

// ---- Qwen Code --------------------------------------------------------------------------------------------------

const qwenOptions = sameForm(CodeCli.QWEN_CODE, 'qwen-settings')
const QWEN_MODELS: SettingsPath = ['modelProviders', 'openai']

const readQwenModels = (settings: Settings = {}): unknown[] => {
  const models = readPath(settings, QWEN_MODELS)
  return Array.isArray(models) ? models : []
}

export const isZentriManagedModel = (entry: unknown): entry is Settings =>
  isRecord(entry) && entry.envKey === QWEN_KEY_NAME

const qwen: CliConfigAdapter = {
  ...qwenOptions,
  managed: () => ({
    'qwen-settings': [
      ...qwenOptions.paths,
      ['env', 'ZENTRI_*'],
      ['model'],
      ['security', 'auth', 'selectedType'],
    ],
  }),
  connect: (files, { endpoint, apiKey, model, modelLabel }) =>
    change(
      files,
      'qwen-settings',
      [
        QWEN_MODELS,
        [
          ...readQwenModels(files['qwen-settings']),
          { id: model, name: modelLabel || model, baseUrl: endpoint.baseUrl, envKey: QWEN_KEY_NAME },
        ],
      ],
      [['env', QWEN_KEY_NAME], apiKey],
      [['security', 'auth', 'selectedType'], 'openai'],
      [['model'], { name: model }],
    ),
  readConnection({ 'qwen-settings': settings = {} }) {
    const entry = readQwenModels(settings).find(isZentriManagedModel)
    return {
      baseUrl: asText(entry?.baseUrl),
      apiKey: entry && asText(readPath(settings, ['env', String(entry.envKey)])),
      model: entry && (asText(readPath(settings, ['model', 'name'])) ?? asText(entry.id)),
    }
  },
}

/** Our entries of a list of the person's, which no path can name. */
export function withoutListedModels(files: ToolFiles): ToolFiles {
  const models = readQwenModels(files['qwen-settings'])
  const own = models.filter((entry) => !isZentriManagedModel(entry))
  if (own.length === models.length) return files
  return change(files, 'qwen-settings', [QWEN_MODELS, own.length > 0 ? own : undefined])
}

// ---- Kimi -------------------------------------------------------------------------------------------------------

const kimiOptions = sameForm(CodeCli.KIMI_CODE, 'kimi-config')
const KIMI_USUAL_CONTEXT = 128_000

const kimi: CliConfigAdapter = {
  ...kimiOptions,
  managed: () => ({
    'kimi-config': [...kimiOptions.paths, ['providers', OURS], ['models', OURS], ['default_model']],
  }),
  connect(files, { provider, endpoint, apiKey, model, record }) {
    const name = entryName(provider)
    return change(
      files,
      'kimi-config',
      [['providers', name], { type: 'openai', base_url: endpoint.baseUrl, api_key: apiKey }],
      [
        ['models', name],
        { provider: name, model, max_context_size: record?.contextWindow ?? KIMI_USUAL_CONTEXT },
      ],
      [['default_model'], name],
    )
  },
  readConnection({ 'kimi-config': config = {} }) {
    const name = asText(config.default_model)
    if (!name) return {}
    const entry = asSettings(readPath(config, ['models', name]))
    const provider = asSettings(readPath(config, ['providers', asText(entry.provider) ?? name]))
    return {
      baseUrl: asText(provider.base_url),
      apiKey: asText(provider.api_key),
      model: asText(entry.model) ?? name,
    }
  },
}

/** Tools that aren't here have no settings that we know of. */
export const CLI_CONFIG_ADAPTERS: Partial<Record<CodeCli, CliConfigAdapter>> = {
  [CodeCli.CLAUDE_CODE]: claude,
  [CodeCli.OPENAI_CODEX]: codex,
  [CodeCli.OPEN_CODE]: openCode,
  [CodeCli.GEMINI_CLI]: gemini,
  [CodeCli.QWEN_CODE]: qwen,
  [CodeCli.KIMI_CODE]: kimi,
}

export const findAim = (cliTool: CodeCli, aim: Omit<Aim, 'endpoint'>): Aim => ({
  ...aim,
  endpoint: findToolEndpoint(cliTool, aim.provider, aim.record),
})
