import type { SDKMessage, SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'

import type { DataPart, MessageStats } from '@shared/data/message'
import { KnownError } from '@shared/errors/failureKinds'
import { isRecord } from '@shared/utils/isRecord'

import { usageToStats } from '../../ai/core/usage'

// ---- for the log ------------------------------------------------------------------------------------------

const TOLD = [
  'subtype',
  'parent_tool_use_id',
  'tool_use_id',
  'tool_name',
  'task_id',
  'task_type',
  'workflow_name',
  'agent_id',
  'subagent_type',
  'state',
  'status',
]
const TOLD_OF_BLOCK = ['id', 'name', 'tool_use_id', 'server_name', 'server_tool_use_id']

/** What kind of message it is, and nothing of what is said in it. */
export function summarizeSdkMessage(message: SDKMessage): Record<string, unknown> {
  const fields = message as unknown as Record<string, unknown>
  const summary = {
    type: message.type,
    uuid: fields.uuid,
    sdkSessionId: fields.session_id,
    ...pickTexts(fields, TOLD),
  }
  if (message.type === 'assistant' || message.type === 'user') {
    const { content } = message.message
    return { ...summary, contentBlocks: Array.isArray(content) ? content.map(summarizeSdkContentBlock) : [] }
  }
  return summary
}

function summarizeSdkContentBlock(block: unknown): Record<string, unknown> {
  if (!isRecord(block)) return { type: typeof block }
  const { type, is_error: isError } = block
  return {
    type: typeof type === 'string' ? type : 'unknown',
    ...pickTexts(block, TOLD_OF_BLOCK),
    ...(typeof isError === 'boolean' && { is_error: isError }),
  }
}

const pickTexts = (record: Record<string, unknown>, names: readonly string[]) =>
  Object.fromEntries(
    names.flatMap((name) =>
      typeof record[name] === 'string' || record[name] === null ? [[name, record[name]]] : [],
    ),
  )

// ---- how a turn ended ---------------------------------------------------------------------------------------

type FinishReason = 'stop' | 'length' | 'tool-calls' | 'error' | 'other'

const BY_STOP_REASON: Record<string, FinishReason> = {
  end_turn: 'stop',
  max_tokens: 'length',
  stop_sequence: 'stop',
  tool_use: 'tool-calls',
}
const BY_SUBTYPE: Record<string, FinishReason> = {
  success: 'stop',
  error_max_turns: 'length',
  error_during_execution: 'error',
}

export const mapClaudeCodeFinishReason = (subtype: string, stopReason: string | null): FinishReason =>
  BY_STOP_REASON[stopReason ?? ''] ?? BY_SUBTYPE[subtype] ?? 'other'

/** Why the agent has ended before it was done, although nothing went wrong. */
export function findCut(result: SDKResultMessage): DataPart<'cut'>['data']['reason'] | undefined {
  if (result.subtype === 'error_max_turns') return 'steps'
  if (result.stop_reason === 'refusal') return 'content-filter'
  return 'api_error' in result && result.api_error === 'max_output_tokens' ? 'length' : undefined
}

/** What went wrong. A failed request of the model ends as a "success" that is marked as an error. */
export function findFailure(result: SDKResultMessage): Error | undefined {
  const { subtype, is_error: isError, terminal_reason: reason = '' } = result
  // It was interrupted.
  if (!isError || reason.startsWith('aborted_')) return undefined
  if (subtype !== 'success') return new ClaudeCodeResultError(result.errors.join('; '), subtype)
  const message = result.result.replace(PROGRAM_WORDS, '')
  return new ClaudeCodeResultError(message, subtype, result.api_error_status ?? undefined)
}

/** Around what the service has said; its advice is for those who run the program by themselves. */
const PROGRAM_WORDS = /^API Error: (?:\d{3} )?| This is a server-side issue.*$/g

class ClaudeCodeResultError extends KnownError {
  override readonly name = 'ClaudeCodeResultError'

  constructor(
    message: string,
    subtype: string,
    /** With which the model's service has answered. */
    readonly statusCode?: number,
  ) {
    super('service', message || `Claude Code error: ${subtype}`)
  }
}

const BROKEN_OFF =
  /unexpected end of (?:json )?input|unexpected end of string|unexpected eof|end of file|unterminated string/i

/** The program was cut off in the middle of a word. */
export const isClaudeCodeTruncationError = (error: unknown): boolean =>
  error instanceof Error && error.name.toLowerCase() === 'syntaxerror' && BROKEN_OFF.test(error.message)

// ---- tokens -------------------------------------------------------------------------------------------------

export interface ClaudeUsage {
  input_tokens?: number | null
  output_tokens?: number | null
  cache_creation_input_tokens?: number | null
  cache_read_input_tokens?: number | null
}

/** Of one response, whose tokens together are what the conversation fills of the model's window. */
export function toStats(usage: ClaudeUsage): MessageStats {
  const noCacheTokens = usage.input_tokens ?? 0
  const cacheReadTokens = usage.cache_read_input_tokens ?? 0
  const cacheWriteTokens = usage.cache_creation_input_tokens ?? 0
  const inputTokens = noCacheTokens + cacheReadTokens + cacheWriteTokens
  const outputTokens = usage.output_tokens ?? 0
  const totalTokens = inputTokens + outputTokens
  return usageToStats(
    {
      inputTokens,
      outputTokens,
      totalTokens,
      inputTokenDetails: { noCacheTokens, cacheReadTokens, cacheWriteTokens },
    },
    totalTokens,
  )
}
