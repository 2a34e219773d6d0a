import { inferReasoningOwnedBy } from '@shared/data/model/modelOwner'
import { getLowerBaseModelName } from '@shared/data/model/normalizeModelId'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model/uniqueModelId'

/** Names a logo without loading it. */
export interface IconRef {
  kind: 'provider' | 'model'
  key: string
}

export const providerIconRef = (key: string): IconRef => ({ kind: 'provider', key })
export const modelIconRef = (key: string): IconRef => ({ kind: 'model', key })

/** The provider logos that there are, in the order in which users choose among them. */
export const PROVIDER_ICON_META_CATALOG = {
  openai: { name: 'OpenAI' },
  anthropic: { name: 'Anthropic' },
  google: { name: 'Google' },
  'aws-bedrock': { name: 'AWS Bedrock' },
  azureai: { name: 'Azure' },
  cohere: { name: 'Cohere' },
  deepseek: { name: 'DeepSeek' },
  github: { name: 'GitHub' },
  grok: { name: 'Grok' },
  groq: { name: 'Groq' },
  huggingface: { name: 'Hugging Face' },
  mcp: { name: 'Model Context Protocol' },
  meta: { name: 'Meta' },
  minimax: { name: 'MiniMax' },
  mistral: { name: 'Mistral' },
  moonshot: { name: 'Moonshot' },
  nvidia: { name: 'NVIDIA' },
  ollama: { name: 'Ollama' },
  openrouter: { name: 'OpenRouter' },
  perplexity: { name: 'Perplexity' },
  qwen: { name: 'Qwen' },
  'z-ai': { name: 'Z.ai' },
  zentriin: { name: 'ZentriIN' },
  zhipu: { name: 'Zhipu' },
} as const satisfies Record<string, { name: string }>

/** Providers whose logo goes by another name than theirs. */
const keyOfProvider: Readonly<Record<string, string>> = {
  'azure-openai': 'azureai',
  'claude-code': 'anthropic',
  copilot: 'github',
  dashscope: 'qwen',
  gemini: 'google',
  'github-copilot': 'github',
  'grok-cli': 'grok',
  'minimax-global': 'minimax',
  'openai-codex': 'openai',
  vertexai: 'google',
  zai: 'z-ai',
}

/** The logo of a provider by its id, or by a logo's own key; nothing when there is none. */
export function resolveProviderIconRef(id: string): IconRef | undefined {
  const key = keyOfProvider[id] ?? id
  return Object.hasOwn(PROVIDER_ICON_META_CATALOG, key) ? providerIconRef(key) : undefined
}

const keyOfOwner: Readonly<Record<string, string>> = {
  alibaba: 'qwen',
  amazon: 'aws',
  anthropic: 'anthropic',
  cohere: 'cohere',
  deepseek: 'deepseek',
  google: 'gemini',
  meta: 'meta',
  minimax: 'minimax',
  mistralai: 'mistral',
  moonshotai: 'kimi',
  nvidia: 'nvidia',
  openai: 'openai',
  perplexity: 'perplexity',
  xai: 'grok',
  zhipu: 'glm',
}

/** Providers that serve nothing but their own models, whatever these are called. */
const ownerOfProvider: Readonly<Record<string, string>> = {
  anthropic: 'anthropic',
  'claude-code': 'anthropic',
  cohere: 'cohere',
  deepseek: 'deepseek',
  gemini: 'google',
  grok: 'xai',
  mistral: 'mistralai',
  moonshot: 'moonshotai',
  openai: 'openai',
  'openai-codex': 'openai',
  perplexity: 'perplexity',
}

const refOfOwner = (owner: string | undefined) => {
  const key = owner && keyOfOwner[owner]
  return key ? modelIconRef(key) : undefined
}

/** The logo of a model by its lower-case base name. */
export function resolveModelIconRef(name: string): IconRef | undefined {
  return refOfOwner(inferReasoningOwnedBy(name))
}

/** The same, where the provider helps with names that tell nothing. */
export function resolveIconRef(name: string, providerId: string): IconRef | undefined {
  return resolveModelIconRef(name) ?? (name ? refOfOwner(ownerOfProvider[providerId]) : undefined)
}

/** What the logo of a model depends on. */
export interface ModelWithLogo {
  id?: string | undefined
  name?: string | undefined
  apiModelId?: string | undefined
  providerId?: string | undefined
  provider?: string | undefined
}

export function getModelLogoRef(model: ModelWithLogo | undefined, providerId?: string): IconRef | undefined {
  if (!model) return undefined
  const { apiModelId, id = '', name = '' } = model
  const modelId = apiModelId ?? (isUniqueModelId(id) ? parseUniqueModelId(id).modelId : id)
  const provider = providerId ?? model.providerId ?? model.provider
  const resolve = (text: string) => {
    const baseName = getLowerBaseModelName(text)
    return provider ? resolveIconRef(baseName, provider) : resolveModelIconRef(baseName)
  }
  return resolve(modelId) ?? resolve(name)
}
