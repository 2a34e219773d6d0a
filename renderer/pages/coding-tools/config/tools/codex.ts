import { CodeCli } from '@shared/data/preference'

import { sanitizeConfigBlob } from '../options'
import { asSettings, readPath, type Settings } from '../settings'
import { asText, change, type CliConfigAdapter, entryName, OURS } from './adapter'

/** Each mode is two settings of Codex: what commands may touch, and when they are asked about. */
const CODEX_MODE_SETTINGS: Readonly<Record<string, readonly [sandbox: string, approval: string]>> = {
  'read-only': ['read-only', 'on-request'],
  auto: ['workspace-write', 'on-request'],
  'full-access': ['danger-full-access', 'never'],
}
/** Codex has only OpenAI's own service shorten long conversations, which it knows by this name. */
const REMOTE_COMPACTION_NAME = 'OpenAI'

export const codex: CliConfigAdapter = {
  managed: ({ 'codex-auth': auth, 'codex-config': config }) => ({
    'codex-config': [
      ['model'],
      ['model_context_window'],
      ['model_provider'],
      ['model_providers', OURS],
      ['disable_response_storage'],
      ['model_reasoning_effort'],
      ...(ownRulesOf(config) ? [] : [['sandbox_mode'], ['approval_policy']]),
      ['features', 'goals'],
    ],
    // Someone who has signed in since keeps that.
    'codex-auth': auth?.auth_mode === 'apikey' ? [['OPENAI_API_KEY'], ['auth_mode']] : [],
  }),
  connect(files, { provider, endpoint, apiKey, model, contextWindow }, { remoteCompaction }) {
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
      [['model_context_window'], contextWindow],
      [['model_provider'], name],
      [['model_providers', name], entry],
    )
    // The tokens of a sign-in stay in the file, unused.
    return change(config, 'codex-auth', [['auth_mode'], 'apikey'], [['OPENAI_API_KEY'], apiKey])
  },
  applyOptions(files, blob) {
    const [sandbox, approval] =
      CODEX_MODE_SETTINGS[String(blob.permissionMode)] ?? ownRulesOf(files['codex-config']) ?? []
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
    const provider = asSettings(readPath(config, ['model_providers', String(config.model_provider)]))
    return sanitizeConfigBlob(CodeCli.OPENAI_CODEX, {
      permissionMode: modeOf(config),
      reasoningEffort: config.model_reasoning_effort,
      goalMode: readPath(config, ['features', 'goals']) === true || undefined,
      remoteCompaction: provider.name === REMOTE_COMPACTION_NAME || undefined,
      disableResponseStorage: config.disable_response_storage === true || undefined,
    })
  },
}

const modeOf = ({ sandbox_mode: sandbox, approval_policy: approval }: Settings) =>
  Object.entries(CODEX_MODE_SETTINGS).find(([, ours]) => ours[0] === sandbox && ours[1] === approval)?.[0]

/** A choice of the two that we never write. Without it Codex might ask less than the person wants. */
const ownRulesOf = (config: Settings = {}) => {
  const rules = [config.sandbox_mode, config.approval_policy] as const
  return rules.some(Boolean) && !modeOf(config) ? rules : undefined
}
