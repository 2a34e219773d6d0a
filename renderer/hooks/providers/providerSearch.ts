import type { SearchField } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { onceForEach } from '@shared/utils/onceForEach'

import { getProviderDisplayName } from './providerQueries'

/** Further search terms for providers: new users know the models, or who makes them, rather than the service. */
const KNOWN_FOR: Readonly<Record<string, string>> = {
  anthropic: 'Claude',
  'azure-openai': 'Microsoft GPT',
  'baidu-cloud': 'ERNIE 文心一言',
  dashscope: 'Qwen 通义千问',
  doubao: 'Volcengine 火山方舟',
  gemini: 'Google',
  grok: 'xAI',
  moonshot: 'Kimi',
  openai: 'ChatGPT',
  'openai-codex': 'ChatGPT',
  vertexai: 'Google Gemini',
  zai: 'GLM',
  zhipu: 'GLM 智谱清言',
}

/** The fields by which a search finds a provider, the same in all lists of providers. */
export const getProviderSearchFields = onceForEach((provider: Provider): SearchField[] => {
  const id = provider.presetProviderId ?? provider.id
  return [
    { value: getProviderDisplayName(provider), weight: 0, allowAbbreviation: false },
    { value: provider.name, weight: 1, allowAbbreviation: false },
    { value: id, weight: 2, allowAbbreviation: false },
    { value: KNOWN_FOR[id], weight: 3, allowAbbreviation: false },
  ]
})
