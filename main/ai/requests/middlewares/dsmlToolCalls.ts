import type {
  LanguageModelV4Content,
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart,
  LanguageModelV4ToolCall,
} from '@ai-sdk/provider'

import { parseJSONOrText } from '@shared/utils/parseJson'

import { loggerService } from '../../../core/logger'

const logger = loggerService.withContext('DsmlToolCalls')

/**
 * Some servers pass the tool calls of DeepSeek models on as they are written, as markup in the text:
 *
 *     <｜DSML｜tool_calls><｜DSML｜invoke name="search">
 *     <｜DSML｜parameter name="query" string="true">weather</｜DSML｜parameter>
 *     </｜DSML｜invoke></｜DSML｜tool_calls>
 *
 * Versions of the model differ in the number of bars and in the word for the block.
 */
const TAG = '｜{1,2}DSML｜{1,2}'
const OPENING = new RegExp(`<${TAG}(?:tool|function)_calls>`)
const CLOSING = new RegExp(`</${TAG}(?:tool|function)_calls>`)
const INVOKE = new RegExp(`<${TAG}invoke\\s+name="([^"]*)"\\s*>([\\s\\S]*?)</${TAG}invoke>`, 'g')
const PARAMETER = new RegExp(
  `<${TAG}parameter\\s+name="([^"]*)"(?:\\s+string="([^"]*)")?\\s*>([\\s\\S]*?)</${TAG}parameter>`,
  'g',
)
/** The end of a text that may be the beginning of a block. */
const HALF_OPENING = /<(?:｜[｜DSML]*[a-z_]*)?$/

function parseInvokeBlocks(markup: string): { toolName: string; args: Record<string, unknown> }[] {
  return [...markup.matchAll(INVOKE)].map(([, toolName = '', parameters = '']) => ({
    toolName,
    args: Object.fromEntries(
      [...parameters.matchAll(PARAMETER)].map(([, name, isText, raw = '']) => [
        name,
        isText === 'false' ? parseJSONOrText(raw) : raw,
      ]),
    ),
  }))
}

type Piece = string | LanguageModelV4ToolCall

/** Takes a text in any portions and gives back what is settled: text and calls in their order. */
class DsmlReader {
  private waiting = ''

  read(text: string): Piece[] {
    this.waiting += text
    const pieces: Piece[] = []
    for (;;) {
      const opening = OPENING.exec(this.waiting)
      if (!opening) {
        const settled = HALF_OPENING.exec(this.waiting)?.index ?? this.waiting.length
        pieces.push(this.take(settled))
        return pieces
      }
      const start = opening.index + opening[0].length
      const closing = CLOSING.exec(this.waiting.slice(start))
      if (!closing) {
        pieces.push(this.take(opening.index))
        return pieces
      }
      const calls = parseInvokeBlocks(this.waiting.slice(start, start + closing.index))
      const end = start + closing.index + closing[0].length
      if (calls.length === 0) pieces.push(this.take(end))
      else {
        pieces.push(this.take(opening.index), ...calls.map(toToolCall))
        this.take(end - opening.index)
      }
    }
  }

  /** What was held back turned out to be text. */
  end(): string {
    return this.take(this.waiting.length)
  }

  private take(length: number): string {
    const taken = this.waiting.slice(0, length)
    this.waiting = this.waiting.slice(length)
    return taken
  }
}

const toToolCall = ({
  toolName,
  args,
}: ReturnType<typeof parseInvokeBlocks>[0]): LanguageModelV4ToolCall => ({
  type: 'tool-call',
  toolCallId: `call_${crypto.randomUUID()}`,
  toolName,
  input: JSON.stringify(args),
})

export const createDeepseekDsmlParserMiddleware = (): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',

  wrapGenerate: async ({ doGenerate }) => {
    const result = await doGenerate()
    const content = result.content.flatMap((part): LanguageModelV4Content[] => {
      if (part.type !== 'text') return [part]
      const reader = new DsmlReader()
      const pieces = joinTexts([...reader.read(part.text), reader.end()])
      if (pieces.every((piece) => typeof piece === 'string')) return [part]
      return pieces.map((piece) => (typeof piece === 'string' ? { ...part, text: piece } : piece))
    })
    if (
      content.length === result.content.length &&
      content.every((part, at) => part === result.content[at])
    ) {
      return result
    }
    logger.info('Parsed DSML tool calls in non-streaming response')
    return { ...result, content, finishReason: afterCalls(result.finishReason) }
  },

  wrapStream: async ({ doStream }) => {
    const result = await doStream()
    const readers = new Map<string, DsmlReader>()
    let hasCalls = false
    const stream = result.stream.pipeThrough(
      new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
        transform(part, controller) {
          if (part.type === 'text-delta') {
            const reader = readers.get(part.id) ?? new DsmlReader()
            readers.set(part.id, reader)
            for (const piece of reader.read(part.delta)) {
              if (typeof piece === 'string') {
                if (piece) controller.enqueue({ ...part, delta: piece })
              } else {
                hasCalls = true
                controller.enqueue(piece)
              }
            }
            return
          }
          if (part.type === 'text-end') {
            const rest = readers.get(part.id)?.end()
            if (rest) controller.enqueue({ type: 'text-delta', id: part.id, delta: rest })
          }
          controller.enqueue(
            part.type === 'finish' && hasCalls
              ? { ...part, finishReason: afterCalls(part.finishReason) }
              : part,
          )
        },
      }),
    )
    return { ...result, stream }
  },
})

/** A model that calls tools in its text says that it is done. */
const afterCalls = <Reason extends { unified: string }>(reason: Reason): Reason =>
  reason.unified === 'stop' ? { ...reason, unified: 'tool-calls' } : reason

function joinTexts(pieces: readonly Piece[]): Piece[] {
  const joined: Piece[] = []
  for (const piece of pieces) {
    const last = joined.at(-1)
    if (typeof piece === 'string' && typeof last === 'string') joined[joined.length - 1] = last + piece
    else if (piece) joined.push(piece)
  }
  return joined
}
