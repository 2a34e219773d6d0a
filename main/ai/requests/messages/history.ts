import type { LanguageModelV4Message, LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { ModelMessage } from 'ai'

/**
 * A conversation in the plain form in which it is checked and shortened. It comes from the messages of the SDK, in
 * either of their two forms, and goes back to the same form; a message that nobody changed goes back as it came.
 */
export interface HistoryMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string
  tool_calls?: HistoryToolCall[]
  /** Of a tool message: the call that it answers, and the tool's name. */
  tool_call_id?: string
  name?: string
  attachments?: { mediaType: string; data: string; filename?: string }[]
  thinking?: { thinking: string }
  /** What the message was made from; no model sees this. */
  received?: Received
}

interface HistoryToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

interface Received {
  form: 'prompt' | 'model'
  /** `content` as it was then: another text means that somebody changed the message. */
  text?: string
  /** Of a tool message the one part that it stands for. */
  parts?: unknown
  providerOptions?: object
}

/** From what a middleware sees of a call … */
export const fromAISDK = (prompt: LanguageModelV4Prompt): HistoryMessage[] => read(prompt, 'prompt')
export const toAISDK = (messages: readonly HistoryMessage[]): LanguageModelV4Prompt =>
  write(messages, 'prompt') as LanguageModelV4Prompt

/** … and from what the tool loop passes from step to step. */
export const fromModelMessages = (messages: readonly ModelMessage[]): HistoryMessage[] =>
  read(messages, 'model')
export const toModelMessages = (messages: readonly HistoryMessage[]): ModelMessage[] =>
  write(messages, 'model') as ModelMessage[]

// ---- reading ------------------------------------------------------------------------------------------

type SdkMessage = LanguageModelV4Message | ModelMessage
type Form = Received['form']

/** A part of either form, as far as it is read here. */
interface Part {
  type: string
  text?: string
  toolCallId?: string
  toolName?: string
  input?: unknown
  output?: unknown
  approvalId?: string
  providerExecuted?: boolean
  data?: unknown
  mediaType?: string
  filename?: string
}

function read(messages: readonly SdkMessage[], form: Form): HistoryMessage[] {
  const approvals = openApprovals(messages)
  return ensureValidHistory(
    messages.flatMap(({ role, content, providerOptions }): HistoryMessage | HistoryMessage[] => {
      const kept = providerOptions && { providerOptions }
      if (role === 'system') return { role, content: content as string, received: { form, ...kept } }
      const parts: readonly Part[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
      if (role === 'tool') return readToolResults(parts, approvals, form, kept)

      const text = parts.flatMap((part) => (part.type === 'text' ? (part.text ?? '') : [])).join('\n')
      const attachments = parts.flatMap((part) => (part.type === 'file' ? attachmentOf(part) : []))
      return {
        role,
        content: text,
        ...(role === 'assistant' && readAssistantParts(parts)),
        ...(attachments.length > 0 && { attachments }),
        received: { form, text, parts: content, ...kept },
      }
    }),
  )
}

function readAssistantParts(parts: readonly Part[]): Pick<HistoryMessage, 'tool_calls' | 'thinking'> {
  // The provider carries out some calls itself; their results stand in the same message.
  const answered = new Set(parts.flatMap((part) => (part.type === 'tool-result' ? part.toolCallId : [])))
  const calls = parts.filter(
    (part) => part.type === 'tool-call' && !part.providerExecuted && !answered.has(part.toolCallId),
  )
  const thinking = parts.findLast((part) => part.type === 'reasoning')?.text
  return {
    ...(calls.length > 0 && { tool_calls: calls.map(toHistoryCall) }),
    ...(thinking !== undefined && { thinking: { thinking } }),
  }
}

const toHistoryCall = ({ toolCallId = '', toolName = '', input = {} }: Part): HistoryToolCall => ({
  id: toolCallId,
  type: 'function',
  function: { name: toolName, arguments: typeof input === 'string' ? input : JSON.stringify(input) },
})

/** Each result becomes a message of its own; what holds for all of them stays with the first. */
function readToolResults(
  parts: readonly Part[],
  approvals: ReadonlyMap<string, string>,
  form: Form,
  kept: Pick<Received, 'providerOptions'> | undefined,
): HistoryMessage[] {
  return parts
    .flatMap((part): HistoryMessage | [] => {
      const callId = part.type === 'tool-result' ? part.toolCallId : approvals.get(part.approvalId ?? '')
      if (callId === undefined) return []
      const content = part.type === 'tool-result' ? stringifyToolOutput(part.output) : ''
      return {
        role: 'tool',
        content,
        tool_call_id: callId,
        ...(part.toolName && { name: part.toolName }),
        received: { form, text: content, parts: part },
      }
    })
    .map((message, index) =>
      index === 0 && kept ? { ...message, received: { ...message.received!, ...kept } } : message,
    )
}

/**
 * The calls that the user has just decided on: the tool loop begins with them, so a decision at the very end counts
 * as the answer to its call.
 */
function openApprovals(messages: readonly SdkMessage[]): Map<string, string> {
  const last = messages.at(-1)
  const calls = new Map<string, string>()
  if (last?.role !== 'tool') return calls
  const decided = new Set((last.content as readonly Part[]).map((part) => part.approvalId))
  for (const { role, content } of messages) {
    if (role !== 'assistant' || typeof content === 'string') continue
    for (const part of content as readonly Part[]) {
      if (part.type !== 'tool-approval-request' || !part.approvalId || !part.toolCallId) continue
      if (decided.has(part.approvalId)) calls.set(part.approvalId, part.toolCallId)
    }
  }
  return calls
}

function attachmentOf({
  data,
  mediaType = '',
  filename,
}: Part): NonNullable<HistoryMessage['attachments']>[0] {
  return { mediaType, data: dataText(data), ...(filename && { filename }) }
}

/** Base64, an address or the text itself; nothing for raw bytes. */
export function dataText(data: unknown): string {
  if (typeof data === 'string') return data
  if (data instanceof URL) return data.href
  if (typeof data !== 'object' || data === null || !('type' in data)) return ''
  const { data: bytes, url, text } = data as { data?: unknown; url?: unknown; text?: unknown }
  return dataText(bytes ?? url ?? text)
}

export function stringifyToolOutput(output: unknown): string {
  const { type, value } = output as { type: string; value?: unknown }
  switch (type) {
    case 'text':
    case 'error-text':
      return value as string
    case 'json':
    case 'error-json':
      return JSON.stringify(value)
    case 'content':
      return (value as Part[]).flatMap((item) => (item.type === 'text' && item.text) || []).join('\n')
    default:
      return JSON.stringify(output)
  }
}

// ---- writing ------------------------------------------------------------------------------------------

function write(messages: readonly HistoryMessage[], form: Form): unknown[] {
  const written: { role: string; content: unknown; providerOptions?: object }[] = []
  for (const message of messages) {
    const { role, content } = message
    const received = message.received?.form === form ? message.received : undefined
    const isUnchanged = received?.parts !== undefined && received.text === content
    const kept = received?.providerOptions && { providerOptions: received.providerOptions }
    const last = written.at(-1)
    if (role === 'system') written.push({ role, content, ...kept })
    else if (role !== 'tool') {
      written.push({
        role,
        content: isUnchanged ? received.parts : [{ type: 'text', text: content }],
        ...kept,
      })
    } else {
      const part = isUnchanged ? received.parts : toResultPart(message)
      if (last?.role !== 'tool') written.push({ role, content: [part], ...kept })
      else {
        ;(last.content as unknown[]).push(part)
        last.providerOptions ??= kept?.providerOptions
      }
    }
  }
  return written
}

const toResultPart = ({
  tool_call_id: toolCallId = '',
  name: toolName = 'unknown',
  content,
}: HistoryMessage) => ({
  type: 'tool-result',
  toolCallId,
  toolName,
  output: { type: 'text', value: content },
})

// ---- what the services insist on ------------------------------------------------------------------------

const PLACEHOLDER_ORPHAN_REMOVED = '[Earlier messages are not shown.]'
const PLACEHOLDER_TOOL_RESULT = '[No result: the tool call was interrupted.]'

/** Every result has its call, every call its result, and the user speaks first. */
export const ensureValidHistory = (messages: readonly HistoryMessage[]): HistoryMessage[] =>
  ensureFirstMessageIsUser(fixMissingToolResults(fixOrphanToolResults(messages)))

function fixOrphanToolResults(messages: readonly HistoryMessage[]): HistoryMessage[] {
  const announced = new Set<string>()
  const rest = messages.filter(({ role, tool_calls = [], tool_call_id }) => {
    for (const call of tool_calls) announced.add(call.id)
    return role !== 'tool' || tool_call_id === undefined || announced.has(tool_call_id)
  })
  return rest.length > 0 || messages.length === 0 ? rest : [placeholderUser()]
}

function fixMissingToolResults(messages: readonly HistoryMessage[]): HistoryMessage[] {
  return messages.flatMap((message, index) => {
    const { role, tool_calls = [] } = message
    if (role !== 'assistant' || tool_calls.length === 0) return message
    const answered = new Set<string | undefined>()
    for (let at = index + 1; at < messages.length; at += 1) {
      const next = messages[at]!
      if (next.role === 'user' || next.role === 'assistant') break
      answered.add(next.tool_call_id)
    }
    const missing = tool_calls.filter((call) => !answered.has(call.id))
    return [message, ...missing.map(placeholderResult)]
  })
}

export function ensureFirstMessageIsUser(messages: readonly HistoryMessage[]): HistoryMessage[] {
  const first = messages.findIndex(({ role }) => role !== 'system')
  if (first < 0 || messages[first]!.role === 'user') return [...messages]
  return messages.toSpliced(first, 0, placeholderUser())
}

const placeholderUser = (): HistoryMessage => ({ role: 'user', content: PLACEHOLDER_ORPHAN_REMOVED })

const placeholderResult = (call: HistoryToolCall): HistoryMessage => ({
  role: 'tool',
  content: PLACEHOLDER_TOOL_RESULT,
  tool_call_id: call.id,
  ...(call.function.name && { name: call.function.name }),
})

/** Calls and their results belong together; whoever shortens a conversation takes or leaves a turn whole. */
export function groupIntoTurns(
  history: readonly HistoryMessage[],
): { startIndex: number; endIndex: number }[] {
  const turns: { startIndex: number; endIndex: number }[] = []
  for (const [index, { role }] of history.entries()) {
    const turn = turns.at(-1)
    if (role === 'tool' && turn && history[turn.startIndex]!.tool_calls?.length) turn.endIndex = index + 1
    else turns.push({ startIndex: index, endIndex: index + 1 })
  }
  return turns
}
