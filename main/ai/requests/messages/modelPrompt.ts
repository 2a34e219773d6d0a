import { setImmediate as nextTurn } from 'node:timers/promises'

import { convertToModelMessages, type ModelMessage, type ToolSet, type UIMessage } from 'ai'

import type { ChatMessage } from '@shared/ai/chat'
import { type DataPart, isToolUIPart, type MessagePart, type ToolPart } from '@shared/data/message'
import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { mapChanged } from '@shared/utils/mapChanged'

import { shareThread } from '../../../core/shareThread'
import type { MediaCapabilities } from '../mediaSupport'
import { fromModelMessages, toModelMessages } from './history'

/** Who gets the prompt. */
interface PromptTarget {
  tools?: ToolSet
  mediaCapabilities?: MediaCapabilities
  /** The user's provider, and the API over which it is asked. */
  serviceId?: string
  endpointType?: EndpointType
}

/** The messages of a conversation as the SDK's tool loop takes them. */
export async function toModelPrompt(
  messages: readonly ChatMessage[],
  target: PromptTarget = {},
): Promise<ModelMessage[]> {
  const { tools, mediaCapabilities } = target
  const shown = mediaCapabilities ? stripUnsupportedMedia(messages, mediaCapabilities) : messages
  const known = shown.map((message) => ({ ...message, parts: keepKnown(message, target).map(mendCall) }))
  const converted = await convertInSteps(known as UIMessage[], tools)
  const said = converted.map(withoutBlankTexts).filter(saysSomething)
  await nextTurn()
  // The SDK refuses a call without a result before any middleware could add one.
  return coalesceConsecutiveSameRole(toModelMessages(fromModelMessages(said)))
}

const MESSAGES_A_STEP = 200

/** A long conversation would hold up everything else. */
async function convertInSteps(messages: UIMessage[], tools: ToolSet | undefined): Promise<ModelMessage[]> {
  const question = messages.findLastIndex(({ role }) => role === 'user')
  const converted: ModelMessage[] = []
  for (let start = 0; start < messages.length; start += MESSAGES_A_STEP) {
    await shareThread()
    const end = start + MESSAGES_A_STEP
    const some = messages.slice(start, end)
    // The SDK leaves out the consent that was asked for before the newest question, so that has to be seen each time.
    if (question < end) converted.push(...(await convertToModelMessages(some, { tools, convertDataPart })))
    else {
      const all = await convertToModelMessages([...some, messages[question]!], {
        tools,
        convertDataPart,
      })
      converted.push(...all.slice(0, -1))
    }
  }
  return converted
}

/** Answers of the earlier generation have their code in parts of its own. */
function convertDataPart(part: { type: string; data?: unknown }): { type: 'text'; text: string } | undefined {
  if (part.type !== 'data-code') return undefined
  const { content = '', language = '' } = (part as Partial<DataPart<'code'>>).data ?? {}
  return { type: 'text', text: content && `\n\n\`\`\`${language}\n${content}\n\`\`\`\n\n` }
}

/** Some services refuse a whole conversation over a blank text, which others like to put before a tool call. */
function withoutBlankTexts(message: ModelMessage): ModelMessage {
  const { content } = message
  if (typeof content === 'string') return message
  const said = (content as readonly { type: string; text?: string; providerOptions?: object }[]).filter(
    ({ type, text, providerOptions = {} }) =>
      type !== 'text' ||
      text?.trim() ||
      // Gemini hands its thoughts on in such a text.
      Object.values(providerOptions).some((options: object) => 'thoughtSignature' in options),
  )
  return said.length === content.length ? message : ({ ...message, content: said } as ModelMessage)
}

/** Thoughts alone are left of an answer that was stopped early; services refuse them without an answer. */
const saysSomething = ({ content }: ModelMessage): boolean =>
  typeof content === 'string' ? content !== '' : content.some(({ type }) => type !== 'reasoning')

/** The SDK knows no cancelled calls, and services refuse those whose arguments were cut off. */
function mendCall(part: MessagePart): MessagePart {
  if (!isToolUIPart(part)) return part
  const input = isRecord(part.input) ? part.input : {}
  const { errorText = 'Cancelled' } = part
  const ending = part.state === 'cancelled' && { state: 'output-error', errorText }
  return { ...part, input, ...ending } as MessagePart
}

/**
 * What a service has looked up by itself, and the proofs and ids that it has set on its words, only that service takes
 * back; others refuse the whole conversation over them.
 */
function keepKnown(
  { modelId, parts }: ChatMessage,
  { serviceId, endpointType }: PromptTarget,
): MessagePart[] {
  const isForeign = modelId !== undefined && serviceId !== undefined && !modelId.startsWith(`${serviceId}::`)
  const takesBack = isForeign || !endpointType ? undefined : OWN_CALLS[endpointType]
  return parts
    .filter((part) => !isToolUIPart(part) || !part.providerExecuted || takesBack?.(part))
    .map((part) => (isForeign ? ({ ...part, ...NO_METADATA } as MessagePart) : part))
}

const NO_METADATA = { providerMetadata: undefined, callProviderMetadata: undefined }

/** Which calls come from the API itself. The SDK leaves out what isn't OpenAI's. */
const OWN_CALLS: Partial<Record<EndpointType, (call: ToolPart) => boolean>> = {
  [ENDPOINT_TYPE.OPENAI_RESPONSES]: () => true,
  [ENDPOINT_TYPE.ANTHROPIC_MESSAGES]: ({ state, toolCallId }) =>
    state === 'output-available' && toolCallId.startsWith('srvtoolu_'),
  [ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT]: ({ callProviderMetadata = {} }) =>
    Object.values(callProviderMetadata).some((metadata) => 'serverToolCallId' in metadata),
}

const GATED_MODALITIES = ['image', 'audio', 'video'] as const

/** Puts a note in the place of files that the model can't take; other files are the preparation's matter. */
function stripUnsupportedMedia(
  messages: readonly ChatMessage[],
  capabilities: MediaCapabilities,
): ChatMessage[] {
  return messages.map((message) => {
    const parts = mapChanged(message.parts, (part): MessagePart => {
      if (part.type !== 'file') return part
      const modality = GATED_MODALITIES.find((kind) => part.mediaType.startsWith(kind))
      if (!modality || capabilities[modality]) return part
      const text = `[${modality} attachment omitted: this model does not accept ${modality} input]`
      return { type: 'text', text }
    })
    return parts === message.parts ? message : { ...message, parts }
  })
}

/** Most services want the roles to alternate. */
export function coalesceConsecutiveSameRole(messages: readonly ModelMessage[]): ModelMessage[] {
  const merged: ModelMessage[] = []
  for (const message of messages) {
    const last = merged.at(-1)
    if (last?.role !== message.role) merged.push(message)
    else if (message.role === 'system') {
      merged[merged.length - 1] = {
        ...last,
        content: `${last.content as string}\n\n${message.content}`,
      } as ModelMessage
    } else {
      const [said, more] = [partsOf(last), partsOf(message)]
      const first = more[0]
      // Many services get all that somebody has said as one text.
      const isGlued = said.at(-1)?.type === 'text' && first?.text
      if (isGlued) more[0] = { ...first, text: `\n\n${first.text}` }
      merged[merged.length - 1] = { ...last, content: [...said, ...more] } as ModelMessage
    }
  }
  return merged
}

const partsOf = ({ content }: ModelMessage): { type: string; text?: string }[] =>
  typeof content === 'string' ? [{ type: 'text', text: content }] : [...content]
