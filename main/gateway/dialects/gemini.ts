import { z } from 'zod'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { FilePart, MessagePart } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import type { JsonAnswer } from '../../ai/requests/AiRequest'
import { mapGeminiThinking } from '../reasoning'
import { ToolNames } from '../toolNames'
import type { Dialect, ReadRequest, WriterOptions } from './dialect'
import {
  arrange,
  base64File,
  messageOf,
  textPart,
  toolCallPart,
  type ToolResult,
  toToolChoice,
  toToolResult,
  toToolSet,
} from './parts'
import { optional } from './schemas'
import { findProof, formatEvent, StreamWriter } from './StreamWriter'

/** Gemini's generateContent. */

// ---- requests ---------------------------------------------------------------------------------------------

const JsonRecordSchema = z.record(z.string(), z.unknown())
const media = {
  inlineData: optional(z.object({ mimeType: optional(z.string()), data: z.string() })),
  fileData: optional(z.object({ mimeType: optional(z.string()), fileUri: z.string() })),
}
const MediaSchema = z.object(media)

const PartSchema = z.object({
  ...media,
  text: optional(z.string()),
  thought: optional(z.boolean()),
  thoughtSignature: optional(z.string()),
  functionCall: optional(
    z.object({ id: optional(z.string()), name: z.string(), args: optional(JsonRecordSchema) }),
  ),
  functionResponse: optional(
    z.object({
      id: optional(z.string()),
      name: z.string(),
      response: z.unknown(),
      parts: optional(z.array(MediaSchema)),
    }),
  ),
})
type Part = z.infer<typeof PartSchema>
const ContentSchema = z.object({ role: optional(z.string()), parts: optional(z.array(PartSchema)) })

const GeminiRequestSchema = z.looseObject({
  contents: z.array(ContentSchema).default([]),
  systemInstruction: optional(z.union([z.string(), ContentSchema])),
  tools: optional(
    z.array(
      z.looseObject({
        functionDeclarations: optional(
          z.array(
            z.looseObject({
              name: z.string(),
              description: optional(z.string()),
              parameters: optional(JsonRecordSchema),
              parametersJsonSchema: optional(JsonRecordSchema),
            }),
          ),
        ),
      }),
    ),
  ),
  toolConfig: optional(
    z.looseObject({
      functionCallingConfig: optional(
        z.looseObject({
          mode: optional(z.string()),
          allowedFunctionNames: optional(z.array(z.string())),
        }),
      ),
    }),
  ),
  generationConfig: optional(
    z.looseObject({
      maxOutputTokens: optional(z.number()),
      temperature: optional(z.number()),
      topP: optional(z.number()),
      topK: optional(z.number()),
      stopSequences: optional(z.array(z.string())),
      responseMimeType: optional(z.string()),
      responseSchema: optional(JsonRecordSchema),
      responseJsonSchema: optional(JsonRecordSchema),
      thinkingConfig: optional(
        z.looseObject({
          thinkingBudget: optional(z.number()),
          thinkingLevel: optional(z.string()),
          includeThoughts: optional(z.boolean()),
        }),
      ),
    }),
  ),
})
export type GeminiRequest = z.infer<typeof GeminiRequestSchema>

function read(body: GeminiRequest): ReadRequest {
  const { contents, systemInstruction, generationConfig = {} } = body
  const tools = (body.tools ?? []).flatMap((tool) => tool.functionDeclarations ?? [])
  const toolNames = new ToolNames(tools.map(({ name }) => name))
  const instructions = textOfInstruction(systemInstruction)
  const said = toUIMessages(contents, toolNames)
  const { maxOutputTokens, temperature, topP, topK, stopSequences, thinkingConfig } = generationConfig
  return {
    messages: arrange(instructions ? [messageOf('system', [textPart(instructions)]), ...said] : said),
    toolNames,
    tools: toToolSet(
      tools.map(({ name, description, parameters, parametersJsonSchema }) => {
        const schema = parametersJsonSchema ?? (parameters && geminiSchemaToJsonSchema(parameters))
        return { name, description, schema }
      }),
      toolNames,
    ),
    toolChoice: toToolChoice(readToolChoice(body.toolConfig), toolNames),
    jsonAnswer: readJsonAnswer(generationConfig),
    sampling: { maxOutputTokens, temperature, topP, topK, stopSequences },
    resolveReasoning: (provider, model) => mapGeminiThinking(provider, model, thinkingConfig),
  }
}

function readToolChoice({ functionCallingConfig = {} }: NonNullable<GeminiRequest['toolConfig']> = {}) {
  const { mode = '', allowedFunctionNames: [name, ...others] = [] } = functionCallingConfig
  if (mode.toUpperCase() !== 'ANY') return { mode: mode.toLowerCase() }
  return name !== undefined && others.length === 0 ? { name } : { mode: 'required' }
}

function readJsonAnswer({
  responseMimeType,
  responseSchema,
  responseJsonSchema,
}: NonNullable<GeminiRequest['generationConfig']>): JsonAnswer | undefined {
  if (responseMimeType !== 'application/json') return undefined
  return { schema: responseJsonSchema ?? (responseSchema && geminiSchemaToJsonSchema(responseSchema)) }
}

export const textOfInstruction = (instruction: GeminiRequest['systemInstruction']): string =>
  typeof instruction === 'string'
    ? instruction
    : (instruction?.parts ?? []).flatMap(({ text }) => text ?? []).join('\n')

/** Its types are written in capitals, and "TYPE_UNSPECIFIED" is none; numbers may come as texts. */
function geminiSchemaToJsonSchema(schema: unknown): Record<string, unknown> {
  if (!isRecord(schema)) return {}
  const { type, nullable, propertyOrdering: _, ...others } = schema
  const converted = Object.entries(others).map(([key, value]): [string, unknown] => {
    if (key === 'items') return [key, geminiSchemaToJsonSchema(value)]
    if (key === 'anyOf' && Array.isArray(value)) return [key, value.map(geminiSchemaToJsonSchema)]
    if (key === 'properties' && isRecord(value)) {
      const properties = Object.entries(value)
      return [
        key,
        Object.fromEntries(properties.map(([name, property]) => [name, geminiSchemaToJsonSchema(property)])),
      ]
    }
    return [key, /^(?:min|max)/.test(key) && typeof value === 'string' ? Number(value) : value]
  })
  const name = typeof type === 'string' ? type.toLowerCase() : undefined
  return {
    ...(name && name !== 'type_unspecified' && { type: nullable === true ? [name, 'null'] : name }),
    ...Object.fromEntries(converted),
  }
}

function toUIMessages(contents: GeminiRequest['contents'], names: ToolNames): ChatMessage[] {
  const results = matchResults(contents)
  return contents.map(({ role, parts = [] }) =>
    messageOf(
      role === 'model' ? 'assistant' : 'user',
      parts.flatMap((part) => toParts(part, results, names)),
    ),
  )
}

interface Call {
  id: string
  result?: ToolResult
}

/** Calls and results may have no ids: then the first open call of that name is meant. */
function matchResults(contents: GeminiRequest['contents']): Map<object, Call> {
  const calls = new Map<object, Call>()
  const open: { name: string; call: Call }[] = []
  for (const { functionCall, functionResponse } of contents.flatMap(({ parts = [] }) => parts)) {
    if (functionCall) {
      const call: Call = { id: functionCall.id ?? `call_${calls.size + 1}` }
      calls.set(functionCall, call)
      open.push({ name: functionCall.name, call })
    } else if (functionResponse) {
      const { id, name } = functionResponse
      const index = open.findIndex((other) => (id === undefined ? other.name === name : other.call.id === id))
      const call = index < 0 ? undefined : open.splice(index, 1)[0]!.call
      const result = functionResponseToConversion(functionResponse, call?.id ?? id ?? name)
      if (call) call.result = result
      calls.set(functionResponse, { id: name, result })
    }
  }
  return calls
}

function functionResponseToConversion(
  { response, parts = [] }: NonNullable<Part['functionResponse']>,
  callId: string,
): ToolResult {
  const text = typeof response === 'string' ? response : (JSON.stringify(response) ?? '')
  const files = parts.flatMap((part) => toFile(part) ?? [])
  return toToolResult(callId, text ? [text, ...files] : files)
}

function toFile({ inlineData, fileData }: z.infer<typeof MediaSchema>): FilePart | undefined {
  const unknown = 'application/octet-stream'
  if (inlineData) return base64File(inlineData.mimeType ?? unknown, inlineData.data)
  return fileData && { type: 'file', mediaType: fileData.mimeType ?? unknown, url: fileData.fileUri }
}

function toParts(part: Part, calls: ReadonlyMap<object, Call>, names: ToolNames): MessagePart[] {
  const { text, thought, thoughtSignature, functionCall, functionResponse } = part
  const proof = thoughtSignature === undefined ? undefined : { thoughtSignature }
  const metadata = proof && { google: proof, vertex: proof }
  if (functionCall) {
    const { id, result } = calls.get(functionCall)!
    const call = { id, name: functionCall.name, input: functionCall.args ?? {}, metadata }
    return [toolCallPart(call, result, names)]
  }
  if (functionResponse) return calls.get(functionResponse)!.result!.relocatedParts
  const file = toFile(part)
  if (file) return [file]
  if (text === undefined || (text === '' && !metadata)) return []
  return [{ type: thought ? 'reasoning' : 'text', text, ...(metadata && { providerMetadata: metadata }) }]
}

// ---- answers ----------------------------------------------------------------------------------------------

interface AnswerPart {
  text?: string
  thought?: true
  thoughtSignature?: string
  functionCall?: { id: string; name: string; args: unknown }
}

const FINISH_REASONS: Record<string, string> = { length: 'MAX_TOKENS', 'content-filter': 'SAFETY' }

class GeminiWriter extends StreamWriter {
  private readonly id = crypto.randomUUID()
  private readonly parts: AnswerPart[] = []
  private finishReason = 'STOP'

  constructor(
    private readonly options: WriterOptions,
    private readonly showsThoughts: boolean,
  ) {
    super()
  }

  protected begin(): void {}

  protected take(chunk: ChatChunk): void {
    switch (chunk.type) {
      case 'text-delta':
        return this.say(chunk.delta, chunk.providerMetadata)
      case 'reasoning-delta':
        return this.showsThoughts
          ? this.say(chunk.delta, chunk.providerMetadata, { thought: true })
          : undefined
      case 'tool-input-available': {
        const { toolCallId: id, toolName, input = {}, providerMetadata } = chunk
        if (this.parts.some(({ functionCall }) => functionCall?.id === id)) return
        const functionCall = { id, name: this.options.toClientToolName(toolName), args: input }
        return this.add({ functionCall, ...readSignature(providerMetadata) })
      }
      case 'finish':
        this.finishReason = FINISH_REASONS[chunk.finishReason ?? ''] ?? 'STOP'
        return
      default:
    }
  }

  protected end(): void {
    this.emit(this.describe([], this.finishReason))
  }

  whole(): object {
    return this.describe(this.parts, this.finishReason)
  }

  private say(text: string, metadata: object | undefined, kind: { thought?: true } = {}): void {
    const signature = readSignature(metadata)
    if (!text && !signature) return
    const last = this.parts.at(-1)
    this.emit(this.describe([{ text, ...kind, ...signature }]))
    const isSame = last?.text !== undefined && last.thought === kind.thought && !last.thoughtSignature
    if (isSame) Object.assign(last, { text: last.text + text }, signature)
    else this.parts.push({ text, ...kind, ...signature })
  }

  private add(part: AnswerPart): void {
    this.parts.push(part)
    this.emit(this.describe([part]))
  }

  private describe(parts: readonly AnswerPart[], finishReason?: string) {
    const { inputTokens: promptTokenCount, outputTokens: candidatesTokenCount } = this
    const totalTokenCount = promptTokenCount + candidatesTokenCount
    return {
      candidates: [{ content: { role: 'model', parts }, ...(finishReason && { finishReason }), index: 0 }],
      usageMetadata: { promptTokenCount, candidatesTokenCount, totalTokenCount },
      modelVersion: this.options.model,
      responseId: this.id,
    }
  }
}

function readSignature(metadata: object | undefined): { thoughtSignature: string } | undefined {
  const thoughtSignature = findProof(metadata, 'thoughtSignature')
  return thoughtSignature === undefined ? undefined : { thoughtSignature }
}

export const gemini: Dialect<GeminiRequest> = {
  schema: GeminiRequestSchema,
  read,
  createWriter: (options, body) =>
    new GeminiWriter(options, body.generationConfig?.thinkingConfig?.includeThoughts === true),
  errors: 'google',
  formatError: (body) => formatEvent(body),
}
