import { z } from 'zod'

/** The providers whose presets the application ships; any other id is a provider of the user's own making. */
const IDS = [
  '302ai',
  'aihubmix',
  'aionly',
  'alayanew',
  'anthropic',
  'aws-bedrock',
  'azure-openai',
  'baichuan',
  'baidu-cloud',
  'burncloud',
  'cerebras',
  'zentriin',
  'copilot',
  'dashscope',
  'deepseek',
  'dmxapi',
  'doubao',
  'fireworks',
  'gateway',
  'gemini',
  'github',
  'gpustack',
  'grok',
  'groq',
  'huggingface',
  'jina',
  'lanyun',
  'lmstudio',
  'longcat',
  'mimo',
  'minimax',
  'minimax-global',
  'mistral',
  'modelscope',
  'moonshot',
  'new-api',
  'nvidia',
  'ocoolai',
  'ollama',
  'openai',
  'opencode',
  'openrouter',
  'ovms',
  'perplexity',
  'ph8',
  'poe',
  'ppio',
  'qiniu',
  'radeon-cloud',
  'silicon',
  'sophnet',
  'stepfun',
  'together',
  'tokenhub',
  'vertexai',
  'voyageai',
  'xirang',
  'zai',
  'zhipu',
] as const
export const SystemProviderIdSchema = /* @__PURE__ */ z.enum(IDS)
export type SystemProviderId = (typeof IDS)[number]

export const SystemProviderIds = Object.fromEntries(IDS.map((id) => [id, id])) as {
  [Id in SystemProviderId]: Id
}

export const isSystemProviderId = (id: string): id is SystemProviderId => Object.hasOwn(SystemProviderIds, id)

/** Ids of providers that are used by signing in, and of the embedding model on this computer. */
export const CLAUDE_CODE_PROVIDER_ID = 'claude-code'
export const OPENAI_CODEX_PROVIDER_ID = 'openai-codex'
export const GROK_CLI_PROVIDER_ID = 'grok-cli'
export const LOCAL_EMBEDDING_PROVIDER_ID = 'local-embedding'
