import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'

import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { TaskEvent } from './ConnectionEvent'

type TaskMessage = Extract<SDKMessage, { subtype: `task_${string}` }>

/** What a task in the background has come to. */
export function toTaskEventPartData(message: TaskMessage): TaskEvent {
  return { taskId: message.task_id, ...withoutAbsent(describe(message)) }
}

function describe(message: TaskMessage): Partial<TaskEvent> {
  if (message.subtype === 'task_updated') {
    const { status, description, error, is_backgrounded: isBackgrounded } = message.patch
    const mapped = mapStatus(status)
    return {
      event: 'updated',
      status: mapped,
      title: description,
      description,
      activeText: mapped === 'in_progress' ? description : undefined,
      error,
      isBackgrounded,
    }
  }
  const { tool_use_id: toolUseId } = message
  if (message.subtype === 'task_started') {
    const { description } = message
    return {
      event: 'started',
      status: 'in_progress',
      toolUseId,
      title: description,
      activeText: description,
      description,
      subagentType: message.subagent_type,
      taskType: message.task_type,
      workflowName: message.workflow_name,
      prompt: message.prompt,
      skipTranscript: message.skip_transcript === true,
      isBackgrounded: message.is_backgrounded,
    }
  }
  if (message.subtype === 'task_progress') {
    const { description, summary } = message
    return {
      event: 'progress',
      status: 'in_progress',
      toolUseId,
      title: summary ?? description,
      activeText: description,
      description,
      summary,
      subagentType: message.subagent_type,
      lastToolName: message.last_tool_name,
      usage: toUsage(message.usage),
    }
  }
  return {
    event: 'notification',
    status: mapStatus(message.status),
    toolUseId,
    summary: message.summary,
    outputFile: message.output_file,
    skipTranscript: message.skip_transcript,
    usage: toUsage(message.usage),
  }
}

const STATUSES: Record<string, string> = {
  pending: 'in_progress',
  running: 'in_progress',
  paused: 'in_progress',
  failed: 'error',
  killed: 'stopped',
}

const mapStatus = (status: string | undefined): string | undefined => status && (STATUSES[status] ?? status)

const toUsage = (usage?: {
  total_tokens: number
  tool_uses: number
  duration_ms: number
}): TaskEvent['usage'] =>
  usage && { totalTokens: usage.total_tokens, toolUses: usage.tool_uses, durationMs: usage.duration_ms }
