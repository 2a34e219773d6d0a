import type {
  LanguageModelV4CallOptions,
  LanguageModelV4Middleware,
  LanguageModelV4ToolChoice,
} from '@ai-sdk/provider'

import type { JsonAnswer } from '../AiRequest'

type Prompt = LanguageModelV4CallOptions['prompt']

/** The SDK's own setting would make a failure of every answer in which the model has called no tool after all. */
export const createToolChoiceMiddleware = (
  toolChoice: LanguageModelV4ToolChoice,
): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  transformParams: async ({ params }) => (params.tools?.length ? { ...params, toolChoice } : params),
})

/** Asks for an answer in JSON. Where the service can't be given a schema, the model is told of it. */
export const createJsonAnswerMiddleware = (
  { schema, name, description, strict = false }: JsonAnswer,
  { takesSchema }: { takesSchema: boolean },
): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  async transformParams({ params }) {
    const isTold = !schema || !takesSchema
    const options = (namespace: string) => ({
      ...params.providerOptions?.[namespace],
      strictJsonSchema: strict,
    })
    return {
      ...params,
      ...(isTold && { prompt: withInstruction(params.prompt, describe(schema)) }),
      responseFormat: { type: 'json', name, description, ...(takesSchema && { schema }) },
      // Strict is the SDK's usual way, in which OpenAI refuses most schemas that weren't written for it.
      providerOptions: {
        ...params.providerOptions,
        openai: options('openai'),
        openaiCompatible: options('openaiCompatible'),
      },
    }
  },
})

const describe = (schema: JsonAnswer['schema']): string =>
  `Answer with one JSON value and nothing else, without a code block.${
    schema ? ` It has to follow this JSON schema: ${JSON.stringify(schema)}` : ''
  }`

function withInstruction([first, ...others]: Prompt, text: string): Prompt {
  if (first?.role === 'system') return [{ ...first, content: `${first.content}\n\n${text}` }, ...others]
  return [{ role: 'system', content: text }, ...(first ? [first] : []), ...others]
}
