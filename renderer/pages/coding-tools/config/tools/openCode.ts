import { ENDPOINT_TYPE, type EndpointType, isReasoningModel, type Model } from '@shared/data/model'
import { CodeCli } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { sanitizeConfigBlob } from '../options'
import { asSettings, readPath, type Settings } from '../settings'
import { asText, change, type CliConfigAdapter, entryName, OURS } from './adapter'

const OPEN_CODE_SCHEMA = 'https://opencode.ai/config.json'

/** The packages that OpenCode brings along, by the language of a service. */
const OPEN_CODE_PACKAGES: Partial<Record<EndpointType, string>> = {
  [ENDPOINT_TYPE.OPENAI_RESPONSES]: '@ai-sdk/openai',
  [ENDPOINT_TYPE.ANTHROPIC_MESSAGES]: '@ai-sdk/anthropic',
  [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT]: '@ai-sdk/google',
}

export const openCode: CliConfigAdapter = {
  managed: ({ 'opencode-config': config }) => ({
    'opencode-config': [
      ['$schema'],
      ['model'],
      ['provider', OURS],
      ...(ownRulesOf(config) ? [] : [['permission']]),
      ['compaction', 'auto'],
    ],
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
      [['permission'], blob.permissionMode ?? ownRulesOf(files['opencode-config'])],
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

/** Rules for each kind of action, which we never write. Without them OpenCode would do everything unasked. */
const ownRulesOf = ({ permission }: Settings = {}) => (isRecord(permission) ? permission : undefined)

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
