import type { LanguageModelV4Message, LanguageModelV4Middleware } from '@ai-sdk/provider'

/** Some Qwen models are told in the text itself whether to think. */

type UserMessage = Extract<LanguageModelV4Message, { role: 'user' }>
type Content = UserMessage['content']

const changeUserMessages = (change: (content: Content) => Content): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  transformParams: async ({ params }) => ({
    ...params,
    prompt: params.prompt.map((message) =>
      message.role === 'user' ? { ...message, content: change(message.content) } : message,
    ),
  }),
})

const OFF = ' /no_think'
const ON = ' /think'

/** For servers that only know how to be told no: at the end of each message. */
export const createNoThinkMiddleware = (): LanguageModelV4Middleware =>
  changeUserMessages((content) => {
    const last = content.at(-1)
    if (last?.type !== 'text' || last.text.endsWith(OFF.trim())) return content
    return [...content.slice(0, -1), { ...last, text: last.text + OFF }]
  })

export const createQwenThinkingMiddleware = (enableThinking: boolean): LanguageModelV4Middleware =>
  changeUserMessages((content) =>
    content.map((part) =>
      part.type === 'text' && !/\/(?:no_)?think$/.test(part.text)
        ? { ...part, text: part.text + (enableThinking ? ON : OFF) }
        : part,
    ),
  )
