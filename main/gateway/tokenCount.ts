import { estimateTokenCount as estimateText } from '@shared/ai/tokenEstimate'

import type { AnthropicRequest } from './dialects/anthropic'
import { type GeminiRequest, textOfInstruction } from './dialects/gemini'

/** How many tokens a request takes, about. No service is asked. */

const PER_MESSAGE = 3
const PER_CALL = 10
/** What models make of one picture. */
const PER_IMAGE = 1000

type Block = Exclude<AnthropicRequest['messages'][number]['content'], string>[number]

export function estimateTokenCount({
  system = [],
  messages,
}: Pick<AnthropicRequest, 'system' | 'messages'>): number {
  const sizeOf = (content: string | readonly Block[]): number =>
    typeof content === 'string' ? estimateText(content) : sum(content.map(sizeOfBlock))
  const sizeOfBlock = (block: Block): number => {
    switch (block.type) {
      case 'text':
        return estimateText(block.text)
      case 'image':
      case 'document':
        return PER_IMAGE
      case 'tool_use': {
        const input = block.input === undefined ? 0 : estimateText(JSON.stringify(block.input))
        return estimateText(block.name) + input + PER_CALL
      }
      case 'tool_result':
        return sizeOf(block.content ?? '') + PER_CALL
      default:
        return 0
    }
  }
  return sizeOf(system) + sum(messages.map(({ content }) => sizeOf(content) + PER_MESSAGE))
}

export const estimateGeminiTokens = ({ contents, systemInstruction }: GeminiRequest): number =>
  estimateText(textOfInstruction(systemInstruction)) +
  sum(contents.map(({ parts = [] }) => sum(parts.map(({ text = '' }) => estimateText(text))) + PER_MESSAGE))

export const hasMediaParts = ({ contents }: GeminiRequest): boolean =>
  contents.some(({ parts = [] }) => parts.some(({ inlineData, fileData }) => inlineData || fileData))

const sum = (sizes: readonly number[]): number => sizes.reduce((total, size) => total + size, 0)
