import {
  type LanguageModelV4FilePart,
  type LanguageModelV4Message,
  type LanguageModelV4Prompt,
  type LanguageModelV4ToolResultPart,
  UnsupportedFunctionalityError,
} from '@ai-sdk/provider'
import { convertToBase64 } from '@ai-sdk/provider-utils'

interface OllamaMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string
  thinking?: string
  images?: string[]
  tool_calls?: { function: { name: string; arguments: unknown } }[]
  tool_name?: string
}

export const toOllamaMessages = (prompt: LanguageModelV4Prompt): OllamaMessage[] => prompt.flatMap(toMessages)

function toMessages(message: LanguageModelV4Message): OllamaMessage[] {
  switch (message.role) {
    case 'system':
      return [{ role: 'system', content: message.content }]
    case 'user':
      return [{ role: 'user', ...toContent(message.content) }]
    case 'tool':
      return message.content.flatMap((part) =>
        part.type === 'tool-result'
          ? [{ role: 'tool' as const, tool_name: part.toolName, ...toResult(part.output) }]
          : [],
      )
    case 'assistant': {
      const textOf = (type: 'text' | 'reasoning') =>
        message.content.flatMap((part) => (part.type === type ? [part.text] : [])).join('')
      const thinking = textOf('reasoning')
      const calls = message.content.flatMap((part) =>
        part.type === 'tool-call' ? [{ function: { name: part.toolName, arguments: part.input } }] : [],
      )
      return [
        {
          role: 'assistant',
          content: textOf('text'),
          ...(thinking && { thinking }),
          ...(calls.length && { tool_calls: calls }),
        },
      ]
    }
  }
}

type Part = { type: 'text'; text: string } | Pick<LanguageModelV4FilePart, 'type' | 'data' | 'mediaType'>

function toContent(parts: readonly Part[]): Pick<OllamaMessage, 'content' | 'images'> {
  const texts: string[] = []
  const images: string[] = []
  for (const part of parts) {
    if (part.type === 'text') texts.push(part.text)
    else if (part.data.type === 'text') texts.push(part.data.text)
    else if (part.data.type === 'data' && part.mediaType.startsWith('image'))
      images.push(convertToBase64(part.data.data))
    else throw new UnsupportedFunctionalityError({ functionality: `files of type ${part.mediaType}` })
  }
  return { content: texts.join('\n'), ...(images.length && { images }) }
}

function toResult(
  output: LanguageModelV4ToolResultPart['output'],
): Pick<OllamaMessage, 'content' | 'images'> {
  switch (output.type) {
    case 'text':
    case 'error-text':
      return { content: output.value }
    case 'execution-denied':
      return { content: output.reason ?? 'The user did not allow this tool call.' }
    case 'content':
      return toContent(output.value.filter((part) => part.type !== 'custom'))
    default:
      return { content: JSON.stringify(output.value) }
  }
}
