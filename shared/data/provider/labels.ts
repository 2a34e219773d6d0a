import { SystemProviderIds } from './systemProviders'

/** Ids of further providers that stored data may contain. */
const OTHER_IDS = [
  'zentriai',
  'claude-code',
  'gitee-ai',
  'grok-cli',
  'hunyuan',
  'hyperbolic',
  'infini',
  'o3',
  'openai-codex',
  'qwenlm',
  'tencent-cloud-ti',
  'yi',
  'zhinao',
  'local-embedding',
]

const providerKeyMap: Readonly<Record<string, string>> = Object.fromEntries(
  [...Object.keys(SystemProviderIds), ...OTHER_IDS].map((id) => [
    id,
    id === 'gateway' ? 'provider.ai-gateway' : `provider.${id}`,
  ]),
)

export const getProviderLabelKey = (providerId: string): string =>
  Object.hasOwn(providerKeyMap, providerId) ? providerKeyMap[providerId]! : providerId
