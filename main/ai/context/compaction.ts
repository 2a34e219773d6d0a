import { setImmediate as nextTurn } from 'node:timers/promises'

import type { ModelMessage } from 'ai'

import { application } from '../../core/application'
import {
  ensureValidHistory,
  fromModelMessages,
  groupIntoTurns,
  type HistoryMessage,
  toModelMessages,
} from '../requests/messages/history'
import { coalesceConsecutiveSameRole } from '../requests/messages/modelPrompt'
import { estimateHistoryMessage } from './estimates'
import { formatCompactSummary, getCompactSummaryWrapper, withAdditionalInstructions } from './prompts'
import type { CompressionModel } from './settings'

/** Older turns of a conversation, replaced by what another model writes of them. */

/** Asks the model that writes summaries. */
type Compressor = (messages: readonly HistoryMessage[]) => Promise<string>

interface SummaryOptions {
  customCompressionInstructions?: string
  /** Longer outputs of tools are only mentioned. */
  toolResultStubThreshold?: number
  /** What the summarising model can take. */
  maxInputTokens?: number
}

const STUB_ESCALATION = [4000, 1000, 200, 0]

export async function summarizeHistory(
  messages: readonly HistoryMessage[],
  compressor: Compressor,
  { customCompressionInstructions, toolResultStubThreshold, maxInputTokens = Infinity }: SummaryOptions = {},
): Promise<string> {
  const instruction: HistoryMessage = {
    role: 'user',
    content: withAdditionalInstructions(customCompressionInstructions),
  }
  const described = describeForSummary(messages)
  const assemble = (threshold?: number) => [...stubToolResults(described, threshold), instruction]
  let request = assemble(toolResultStubThreshold)
  for (const threshold of STUB_ESCALATION) {
    if (fits(request, maxInputTokens)) break
    await nextTurn()
    if (threshold < (toolResultStubThreshold ?? Infinity)) request = assemble(threshold)
  }
  const answer = await compressor(clampToInputBudget(request, maxInputTokens))
  const summary = formatCompactSummary(answer)
  if (!summary) throw new Error('The model has written no summary')
  return summary
}

/** Counts no further than it must: a conversation may be a thousand times as long as what fits. */
function fits(messages: readonly HistoryMessage[], budget: number): boolean {
  let sum = 0
  return messages.every((message) => (sum += estimateHistoryMessage(message)) <= budget)
}

/** Without files; they are mentioned. */
const describeForSummary = (messages: readonly HistoryMessage[]): HistoryMessage[] =>
  messages.map(({ role, content, tool_calls, tool_call_id: callId = '', attachments = [] }) => {
    const files = attachments.map(
      ({ filename, mediaType }) => `[Attached file: ${filename ?? 'unnamed'} (${mediaType})]`,
    )
    const text = files.length > 0 ? [...files, content].filter(Boolean).join('\n') : content
    return { role, content: text, tool_calls, ...(role === 'tool' && { tool_call_id: callId }) }
  })

/** Outputs of tools above the threshold are only mentioned. */
function stubToolResults(messages: readonly HistoryMessage[], threshold = Infinity): HistoryMessage[] {
  const isStubbed = ({ role, content }: HistoryMessage) => role === 'tool' && content.length > threshold
  if (!messages.some(isStubbed)) return [...messages]
  const names = new Map(
    messages.flatMap(({ tool_calls = [] }) => tool_calls.map((call) => [call.id, call.function.name])),
  )
  return messages.map((message) => {
    if (!isStubbed(message)) return message
    const name = names.get(message.tool_call_id ?? '') ?? 'unknown'
    const content = `[Tool ${name} returned ${message.content.length} chars; omitted before summarization]`
    return { ...message, content }
  })
}

/** The first message and the instruction stay, and as many of the newest between them as fit. */
function clampToInputBudget(request: HistoryMessage[], budget: number): HistoryMessage[] {
  const [first, ...others] = request
  const instruction = others.pop()
  if (!first || !instruction || others.length === 0) return request
  let sum = estimateHistoryMessage(first) + estimateHistoryMessage(instruction)
  let from = others.length
  while (from > 0) {
    sum += estimateHistoryMessage(others[from - 1]!)
    if (sum > budget) break
    from -= 1
  }
  if (from === 0) return request
  const gap = `[${from} earlier message(s) omitted — they did not fit the summarizer's context budget. Say so in the summary rather than implying full coverage.]`
  return [first, { role: 'user', content: gap }, ...others.slice(from), instruction]
}

interface CompactionPlan {
  system: HistoryMessage[]
  toSummarize: HistoryMessage[]
  toKeep: HistoryMessage[]
}

function planCompaction(
  history: readonly HistoryMessage[],
  { keepRecentTurns }: { keepRecentTurns: number },
): CompactionPlan {
  const valid = ensureValidHistory(history)
  const conversation = valid.filter(({ role }) => role !== 'system')
  const turns = groupIntoTurns(conversation)
  const kept = Math.max(0, Math.floor(keepRecentTurns))
  const split = turns[Math.max(0, turns.length - kept)]?.startIndex ?? conversation.length
  return {
    system: valid.filter(({ role }) => role === 'system'),
    toSummarize: conversation.slice(0, split),
    toKeep: conversation.slice(split),
  }
}

/** What becomes of the messages of a running tool loop. Undefined: all of them stay. */
export function planModelCompaction(
  messages: readonly ModelMessage[],
  keepRecentTurns: number,
): CompactionPlan | undefined {
  const plan = planCompaction(fromModelMessages(messages), { keepRecentTurns })
  return plan.toSummarize.length > 0 ? plan : undefined
}

export async function compactModelMessages(
  { system, toSummarize, toKeep }: CompactionPlan,
  compressor: Compressor,
  options: SummaryOptions,
): Promise<ModelMessage[]> {
  await nextTurn()
  const summary = await summarizeHistory(toSummarize, compressor, options)
  return toModelMessages([...system, { role: 'user', content: getCompactSummaryWrapper(summary) }, ...toKeep])
}

// ---- the model that summarises --------------------------------------------------------------------------

export function createCompressor(
  { uniqueModelId }: CompressionModel,
  maxOutputTokens: number,
  signal?: AbortSignal,
): Compressor {
  return async (messages) => {
    const { text } = await application.get('AiService').generateText({
      uniqueModelId,
      messages: coalesceConsecutiveSameRole(messages.map(toPlainMessage)),
      reasoningEffort: 'none',
      callOverrides: { maxOutputTokens },
      contextOwner: 'caller',
      requestOptions: { signal },
    })
    return text
  }
}

/** Calls and results in words: they are there to be read, not to be gone on with. */
function toPlainMessage({ role, content, tool_calls = [], tool_call_id: id }: HistoryMessage): ModelMessage {
  if (role === 'tool') {
    return { role: 'user', content: id ? `[Tool result (${id}): ${content}]` : `[Tool result: ${content}]` }
  }
  if (role !== 'assistant') return { role, content }
  const calls = tool_calls.map(
    ({ function: { name, arguments: input } }) => `[Called tool: ${name}(${input})]`,
  )
  return { role, content: [content, ...calls].filter(Boolean).join('\n') }
}
