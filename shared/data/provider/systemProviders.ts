import { z } from 'zod'

/** The providers whose presets the application ships; any other id is a provider of the user's own making. */
export const SystemProviderIdSchema = z.enum([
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
])
export type SystemProviderId = z.infer<typeof SystemProviderIdSchema>

export const SystemProviderIds = SystemProviderIdSchema.enum

export const isSystemProviderId = (id: string): id is SystemProviderId => Object.hasOwn(SystemProviderIds, id)

/** Providers that sign in instead of taking a key, and the embedding model of this machine. */
export const CLAUDE_CODE_PROVIDER_ID = 'claude-code'
export const OPENAI_CODEX_PROVIDER_ID = 'openai-codex'
export const GROK_CLI_PROVIDER_ID = 'grok-cli'
export const LOCAL_EMBEDDING_PROVIDER_ID = 'local-embedding'
