/** The kinds of interface that a provider may speak, as the forms for providers offer them. */
export const PROVIDER_TYPES = [
  'openai',
  'openai-response',
  'anthropic',
  'gemini',
  'azure-openai',
  'vertexai',
  'mistral',
  'aws-bedrock',
  'vertex-anthropic',
  'new-api',
  'gateway',
  'ollama',
] as const
