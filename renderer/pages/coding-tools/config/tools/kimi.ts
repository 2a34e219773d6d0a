import { CodeCli } from '@shared/data/preference'

import { asSettings, readPath } from '../settings'
import { asText, change, type CliConfigAdapter, entryName, OURS, sameForm } from './adapter'

const kimiOptions = sameForm(CodeCli.KIMI_CODE, 'kimi-config')
const KIMI_USUAL_CONTEXT = 128_000

export const kimi: CliConfigAdapter = {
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
