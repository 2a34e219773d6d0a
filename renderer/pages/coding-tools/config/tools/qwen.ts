import { CodeCli } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { readPath, type Settings, type SettingsPath } from '../settings'
import { asText, change, type CliConfigAdapter, sameForm, type ToolFiles } from './adapter'

const QWEN_KEY_NAME = 'ZENTRI_QWEN_API_KEY'
const qwenOptions = sameForm(CodeCli.QWEN_CODE, 'qwen-settings')
const QWEN_MODELS: SettingsPath = ['modelProviders', 'openai']

const readQwenModels = (settings: Settings = {}): unknown[] => {
  const models = readPath(settings, QWEN_MODELS)
  return Array.isArray(models) ? models : []
}

export const isZentriManagedModel = (entry: unknown): entry is Settings =>
  isRecord(entry) && entry.envKey === QWEN_KEY_NAME

export const qwen: CliConfigAdapter = {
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
