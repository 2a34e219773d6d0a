import { getFamilyName } from './normalizeModelId'

const OWNERS: readonly [RegExp, string][] = [
  [
    /^(?:gpt|chatgpt|o[134](?:-|$)|dall-e|whisper|tts-|sora|codex|text-embedding-(?:3|ada)|omni-moderation)/,
    'openai',
  ],
  [/^claude/, 'anthropic'],
  [/^(?:gemini|gemma|imagen|veo|learnlm|nano-banana)/, 'google'],
  [/^grok/, 'xai'],
  [/^deepseek/, 'deepseek'],
  [/^(?:qwen|qwq|qvq|wan\d|tongyi|gte-|text-embedding-v\d)/, 'alibaba'],
  [/^(?:kimi|moonshot)/, 'moonshotai'],
  [/^(?:glm|chatglm|cogview|cogvideo|codegeex|embedding-[23])/, 'zhipu'],
  [/^(?:minimax|abab|hailuo|speech-\d)/, 'minimax'],
  [/^(?:doubao|seed|seedream|seedance|ui-tars)/, 'bytedance'],
  [/^(?:llama|codellama)/, 'meta'],
  [/^(?:mistral|mixtral|magistral|ministral|codestral|devstral|pixtral|voxtral)/, 'mistralai'],
  [/^(?:command|c4ai|aya|embed-|rerank-(?:v|english|multilingual))/, 'cohere'],
  [/^(?:ernie|qianfan)/, 'baidu'],
  [/^hunyuan/, 'tencent'],
  [/^step-/, 'stepfun'],
  [/^mimo/, 'xiaomi'],
  [/^longcat/, 'meituan'],
  [/^baichuan/, 'baichuan'],
  [/^yi-/, '01-ai'],
  [/^(?:sonar|r1-1776)/, 'perplexity'],
  [/^(?:phi|mai-)/, 'microsoft'],
  [/^(?:nova|titan)/, 'amazon'],
  [/^(?:nemotron|llama-.*nemotron)/, 'nvidia'],
  [/^granite/, 'ibm'],
  [/^jamba/, 'ai21'],
  [/^jina/, 'jina'],
  [/^voyage/, 'voyage'],
  [/^bge/, 'baai'],
  [/^flux/, 'black-forest-labs'],
  [/^(?:internlm|intern-|internvl)/, 'internlm'],
]

/** Guesses the maker of a model from its id. */
export function inferReasoningOwnedBy(modelId: string): string | undefined {
  const name = getFamilyName(modelId)
  return OWNERS.find(([pattern]) => pattern.test(name))?.[1]
}
