import type { JSONValue, LanguageModelV4Prompt, LanguageModelV4ToolResultPart } from '@ai-sdk/provider'

import { getErrorMessage } from '@shared/utils/errorMessage'

import type { ContextLogger } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import type { ToolOutputCodec } from './codecs'
import { countLines } from './excerpt'
import { isTooLong, Offloader, type OffloadSizes, type StorageAdapter } from './Offloader'
import { isOffloadReminder } from './prompts'

/** What holds for the results of one tool; its name alone: they stay as they are. */
export type ToolResultPolicy = string | ({ name: string; codec?: ToolOutputCodec } & Partial<OffloadSizes>)

export interface TruncateOptions {
  threshold: number
  headChars?: number
  tailChars?: number
  /** Absent: what is cut off is gone. */
  storage?: StorageAdapter
  perTool?: readonly ToolResultPolicy[]
}

type Part = LanguageModelV4ToolResultPart
type ToolOutput = Part['output']

/** Keeps large outputs of tools out of the prompts of one request: call it once, and the result for each prompt. */
export function createToolResultTruncation(
  { threshold, headChars = 0, tailChars = 1000, storage, perTool = [] }: TruncateOptions,
  logger: Pick<ContextLogger, 'warn'>,
): (prompt: LanguageModelV4Prompt) => Promise<LanguageModelV4Prompt> {
  const offloader = storage && new Offloader(storage)
  const policies = new Map(
    perTool.map((policy) => [typeof policy === 'string' ? policy : policy.name, policy]),
  )
  /** The values stay the same from step to step. */
  const jsonTexts = new WeakMap<object, string>()

  const toJson = (value: JSONValue): string => {
    if (typeof value !== 'object' || value === null) return JSON.stringify(value)
    const known = jsonTexts.get(value)
    if (known !== undefined) return known
    const text = JSON.stringify(value)
    jsonTexts.set(value, text)
    return text
  }

  async function truncate(part: Part): Promise<Part> {
    const policy = policies.get(part.toolName)
    if (typeof policy === 'string') return part
    const { codec, ...own } = policy ?? {}
    const sizes = { threshold, headChars, tailChars, ...own }
    const { output } = part
    if (codec && output.type === 'json') {
      const entities = await truncateEntities(part, output.value, codec, sizes)
      if (entities) return entities
    }
    const text = extractText(output, toJson)
    const shortened = await shorten(text, sizes, (error) =>
      logger.warn(
        `[context] Storage adapter write failed for tool result (${part.toolCallId}). Falling back to simple truncation. Error: ${getErrorMessage(error)}`,
      ),
    )
    const value = shortened ?? truncatePlainly(text, sizes)
    return value === text ? part : { ...part, output: { type: 'text', value } }
  }

  /** The long texts alone; null when the output isn't of the codec's kind. */
  async function truncateEntities(
    part: Part,
    value: JSONValue,
    codec: ToolOutputCodec,
    sizes: OffloadSizes,
  ): Promise<Part | null> {
    const deflated = codec.deflate(value)
    if (!deflated) return null
    const texts = new Map<string, string>()
    for (const { key, text } of deflated.blobs) {
      const shortened = await shorten(text, sizes, (error) =>
        logger.warn(
          `[context] Storage adapter write failed for entity ${key} of tool result (${part.toolCallId}). Keeping full text. Error: ${getErrorMessage(error)}`,
        ),
      )
      const short = shortened ?? (offloader ? text : truncatePlainly(text, sizes))
      if (short !== text) texts.set(key, short)
    }
    if (texts.size === 0) return part
    const assembled = codec.assemble(deflated.skeleton, texts) as JSONValue
    return { ...part, output: { type: 'json', value: assembled } }
  }

  /** Nothing where the text is too long and no file can take it. */
  async function shorten(
    text: string,
    sizes: OffloadSizes,
    onFailure: (error: unknown) => void,
  ): Promise<string | undefined> {
    const excerptChars = sizes.headChars + sizes.tailChars
    if (!isTooLong(text, sizes) || isOffloadReminder(text, excerptChars)) return text
    if (!offloader) return undefined
    try {
      return (await offloader.offloadAsync(text, sizes)).content
    } catch (error) {
      onFailure(error)
      return undefined
    }
  }

  return async (prompt) => {
    const shortened: LanguageModelV4Prompt = []
    for (const message of prompt) {
      if (message.role !== 'tool') {
        shortened.push(message)
        continue
      }
      const content: typeof message.content = []
      for (const part of message.content) {
        content.push(part.type === 'tool-result' ? await truncate(part) : part)
        await shareThread()
      }
      shortened.push({ ...message, content })
    }
    return shortened
  }
}

function extractText(output: ToolOutput, toJson: (value: JSONValue) => string): string {
  switch (output.type) {
    case 'text':
    case 'error-text':
      return output.value
    case 'json':
    case 'error-json':
      return toJson(output.value)
    case 'content':
      return output.value.flatMap((item) => (item.type === 'text' && item.text ? item.text : [])).join('\n')
    default:
      return ''
  }
}

function truncatePlainly(text: string, { headChars, tailChars }: OffloadSizes): string {
  const marker = `\n--- truncated (${countLines(text)} lines, ${text.length} chars total) ---\n`
  return [text.slice(0, headChars), marker, tailChars > 0 ? text.slice(-tailChars) : ''].join('').trim()
}
