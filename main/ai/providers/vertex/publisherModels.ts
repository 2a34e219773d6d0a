/** Which models of Google's platform can be called, and by which names. */

/** Open models that Google hosts keep their maker's name: "qwen/qwen3-coder-480b-a35b-instruct-maas". */
export const isVertexMaasModelId = (modelId: string): boolean => /^[^/]+\/[^/]+-maas$/.test(modelId)

/** "publishers/google/models/gemini-2.5-pro" → "gemini-2.5-pro" */
export const getVertexModelId = (name: string): string => name.split('/').at(-1) ?? name
export const getVertexModelPublisher = (name: string): string | undefined =>
  /(?:^|\/)publishers\/([^/]+)\//.exec(name)?.[1]

const EXCLUDED_VERTEX_PUBLISHER_MODEL_KEYWORDS = ['tuning', 'live', 'veo']
const SUPPORTED_VERTEX_PUBLISHER_MODEL_PATTERNS = [/^gemini-/, /^imagen-/, /^claude-/, /embedding/, /-maas$/]

export function isSupportedVertexPublisherModel(modelId: string): boolean {
  const name = getVertexModelId(modelId).trim().toLowerCase()
  if (EXCLUDED_VERTEX_PUBLISHER_MODEL_KEYWORDS.some((keyword) => name.includes(keyword))) return false
  return SUPPORTED_VERTEX_PUBLISHER_MODEL_PATTERNS.some((pattern) => pattern.test(name))
}
