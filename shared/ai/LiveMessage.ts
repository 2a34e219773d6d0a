import { parse } from 'partial-json'

import { type DataPart, isToolUIPart, type MessagePart, type ToolPart } from '../data/message'
import { withoutAbsent } from '../utils/withoutAbsent'
import type { ChatChunk, ChatMetadata } from './chat'

type ChunkOf<Type extends ChatChunk['type']> = Extract<ChatChunk, { type: Type }>
type ToolChunk = ChunkOf<Extract<ChatChunk['type'], `tool-${string}`>>
type DataChunk = ChunkOf<DataPart['type']>
type Fields = Record<string, unknown>

/**
 * Assembles a streamed answer from its chunks: in the main process the message that is stored, in a page the one that
 * is shown. A part that a chunk does not touch stays the same object, and a chunk costs no more late in a long answer:
 * the SDK's own reader copies the whole message for each.
 */
export class LiveMessage {
  /** Metadata that was streamed with the answer. */
  metadata: ChatMetadata | undefined
  private readonly parts: MessagePart[]
  /** Index of each text or reasoning part that is still streaming, keyed by its type and chunk id. */
  private open = new Map<string, number>()
  /** Argument text of each tool call as far as it has streamed, keyed by tool call id. */
  private inputs = new Map<string, string>()
  private shown: MessagePart[] | undefined

  /** `begun` holds the parts that the message had before this stream. */
  constructor(begun: readonly MessagePart[] = []) {
    this.parts = [...begun]
  }

  /** Returns the parts so far: the same array until a chunk changes something. */
  read(): MessagePart[] {
    this.shown ??= this.parts.map((part) => this.withInput(part))
    return this.shown
  }

  /** Applies a chunk. Returns false for one that belongs to no known part; it is ignored. */
  add(chunk: ChatChunk): boolean {
    const isTaken = this.take(chunk)
    if (isTaken) this.shown = undefined
    return isTaken
  }

  private take(chunk: ChatChunk): boolean {
    switch (chunk.type) {
      case 'text-start':
      case 'reasoning-start': {
        const type = chunk.type === 'text-start' ? 'text' : 'reasoning'
        const begun = this.open.get(`${type}:${chunk.id}`) ?? -1
        // The part starts again with the same id after the connection broke, so its text starts over.
        if (begun >= this.findStep()) return this.change(begun, { text: '' })
        this.open.set(`${type}:${chunk.id}`, this.parts.length)
        return this.push({
          type,
          ...(type === 'reasoning' && { id: chunk.id }),
          text: '',
          ...pick(chunk, 'providerMetadata'),
          state: 'streaming',
        })
      }
      case 'text-delta':
      case 'reasoning-delta':
        return this.write(chunk, (text) => ({ text: text + chunk.delta }))
      case 'text-end':
      case 'reasoning-end':
        return this.write(chunk, () => ({ state: 'done', ...pick(chunk, 'citations') }))

      case 'start-step':
        return this.push({ type: 'step-start' })
      case 'reset-step':
        return this.resetStep()
      case 'start':
      case 'message-metadata':
      case 'finish':
        if (chunk.messageMetadata) this.metadata = { ...this.metadata, ...chunk.messageMetadata }
        return true
      case 'finish-step':
      case 'error':
      case 'abort':
        return true
      default:
        if (isToolChunk(chunk)) return this.takeTool(chunk)
        return chunk.type.startsWith('data-') ? this.takeData(chunk as DataChunk) : this.push(chunk)
    }
  }

  private push(part: Fields): boolean {
    this.parts.push(asStored(part) as MessagePart)
    return true
  }

  private change(index: number, fields: Fields): boolean {
    if (index < 0) return false
    this.parts[index] = asStored({ ...this.parts[index], ...fields }) as MessagePart
    return true
  }

  /** Updates a text or reasoning part that is still streaming. */
  private write(
    chunk: ChunkOf<'text-delta' | 'text-end' | 'reasoning-delta' | 'reasoning-end'>,
    fieldsOf: (text: string) => Fields,
  ): boolean {
    const key = `${chunk.type.replace(/-\w+$/, '')}:${chunk.id}`
    const index = this.open.get(key)
    if (index === undefined) return false
    if (chunk.type.endsWith('-end')) this.open.delete(key)
    const { text } = this.parts[index] as { text: string }
    return this.change(index, { ...fieldsOf(text), ...pick(chunk, 'providerMetadata') })
  }

  /** Adds a data part, or replaces the data of the earlier part with the same type and id. */
  private takeData({ type, id, data, transient }: DataChunk): boolean {
    if (transient) return true
    const index = id === undefined ? -1 : this.parts.findIndex((part) => part.type === type && part.id === id)
    return this.change(index, { data }) || this.push({ type, id, data })
  }

  /** Drops the parts of the current step, because the model starts it again. */
  private resetStep(): boolean {
    this.parts.length = this.findStep()
    this.open = new Map()
    this.inputs = new Map()
    return true
  }

  private findStep(): number {
    return this.parts.findLastIndex((part) => part.type === 'step-start') + 1
  }

  // ---- tools --------------------------------------------------------------------------------------------

  private takeTool(chunk: ToolChunk): boolean {
    if (chunk.type === 'tool-input-delta') {
      const text = this.inputs.get(chunk.toolCallId)
      if (text !== undefined) this.inputs.set(chunk.toolCallId, text + chunk.inputTextDelta)
      return text !== undefined
    }
    if (chunk.type === 'tool-input-start') this.inputs.set(chunk.toolCallId, '')
    const index = this.findCall(chunk)
    const call = this.parts[index] as ToolPart | undefined
    // Only chunks that name the tool can start a call.
    if (!call && !('toolName' in chunk)) return false
    const fields = describeCall(chunk, call)
    return this.change(index, fields) || this.push(fields)
  }

  /** Finds the part of a tool call. Models reuse an id in a later step, where it is another call. */
  private findCall(chunk: Exclude<ToolChunk, ChunkOf<'tool-input-delta'>>): number {
    const isMeant = (part: ToolPart) =>
      'approvalId' in chunk && !('toolCallId' in chunk)
        ? part.approval?.id === chunk.approvalId
        : 'toolCallId' in chunk && part.toolCallId === chunk.toolCallId
    const index = this.parts.findLastIndex((part) => isToolUIPart(part) && isMeant(part))
    return 'toolName' in chunk && index < this.findStep() ? -1 : index
  }

  /** Parses arguments that are still streaming only when the message is read. */
  private withInput(part: MessagePart): MessagePart {
    if (!isToolUIPart(part) || part.state !== 'input-streaming') return part
    return { ...part, input: parseBegun(this.inputs.get(part.toolCallId) ?? '') } as MessagePart
  }
}

/** The fields that a chunk sets on the part of its tool call. */
function describeCall(
  chunk: Exclude<ToolChunk, ChunkOf<'tool-input-delta'>>,
  call: ToolPart | undefined,
): Fields {
  const notes = pick(chunk, 'title', 'toolMetadata', 'providerExecuted')
  const { providerMetadata } = pick(chunk, 'providerMetadata')
  const asked = {
    ...notes,
    ...(providerMetadata !== undefined && { callProviderMetadata: providerMetadata }),
  }
  const answered = {
    ...notes,
    ...(providerMetadata !== undefined && { resultProviderMetadata: providerMetadata }),
  }
  switch (chunk.type) {
    case 'tool-input-start':
      return { ...nameCall(chunk, call), state: 'input-streaming', input: undefined, ...asked }
    case 'tool-input-available':
      return { ...nameCall(chunk, call), state: 'input-available', input: chunk.input, ...asked }
    case 'tool-input-error': {
      const { input, errorText } = chunk
      return { ...nameCall(chunk, call), state: 'output-error', input, errorText, ...answered }
    }
    case 'tool-approval-request': {
      const { approvalId: id, approvalDescriptor: descriptor, reason: requestReason } = chunk
      const rest = pick(chunk, 'isAutomatic', 'signature', 'inputSchemaInput')
      return {
        state: 'approval-requested',
        approval: asStored({ id, descriptor, requestReason, ...rest }),
      }
    }
    case 'tool-approval-response':
      return {
        state: 'approval-responded',
        approval: { ...call?.approval, ...pick(chunk, 'approved', 'reason') },
        ...asked,
      }
    case 'tool-output-denied':
      return { state: 'output-denied' }
    case 'tool-output-available': {
      const { output, preliminary } = chunk
      return { state: 'output-available', output, preliminary, errorText: undefined, ...answered }
    }
    case 'tool-output-error': {
      const { errorText } = chunk
      return { state: 'output-error', output: undefined, preliminary: undefined, errorText, ...answered }
    }
  }
}

function nameCall(
  {
    toolCallId,
    toolName,
    dynamic,
  }: ChunkOf<'tool-input-start' | 'tool-input-available' | 'tool-input-error'>,
  call: ToolPart | undefined,
): Fields {
  const isDynamic = call ? call.type === 'dynamic-tool' : dynamic
  return isDynamic ? { type: 'dynamic-tool', toolName, toolCallId } : { type: `tool-${toolName}`, toolCallId }
}

const isToolChunk = (chunk: ChatChunk): chunk is ToolChunk => chunk.type.startsWith('tool-')

/** Copies those of the named fields that the chunk has. */
const pick = (chunk: object, ...fields: string[]): Fields =>
  asStored(Object.fromEntries(fields.map((field) => [field, (chunk as Fields)[field]])))

/** Drops undefined fields, as storing does, so that a part is equal before and after it is stored. */
const asStored = (fields: Fields): Fields =>
  Object.values(fields).includes(undefined) ? withoutAbsent(fields) : fields

function parseBegun(text: string): unknown {
  try {
    return parse(text) as unknown
  } catch {
    return undefined // Too little of the JSON has arrived.
  }
}
