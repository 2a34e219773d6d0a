import type { SDKMessage, SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'

import { parseFunctionCallToolName } from '@shared/ai/toolNames'

import { AnswerWriter, type ToolDescription } from './AnswerWriter'
import type { ConnectionEvent } from './ConnectionEvent'
import { toolResultsOf } from './toolResults'

/** Understands the messages of the agent's program: what they add to the answer, and what they tell of the program. */
export class ClaudeCodeStreamAdapter {
  private writer: AnswerWriter | undefined

  constructor(private readonly tell: (event: ConnectionEvent) => void) {}

  get isTurnActive(): boolean {
    return this.writer !== undefined
  }

  beginTurn(): void {
    this.writer = new AnswerWriter((chunk) => this.tell({ type: 'chunk', chunk }), describeTool)
  }

  handleMessage(message: SDKMessage): void {
    switch (message.type) {
      case 'stream_event':
        return this.writer?.takeEvent(message.event)
      case 'assistant':
        // Its text is the error with which the turn ends.
        return message.error ? undefined : this.writer?.takeMessage(message)
      case 'user':
        for (const result of toolResultsOf(message.message.content)) this.writer?.takeResult(result)
        return
      case 'result':
        return this.endTurn(message)
    }
  }

  private endTurn(result: SDKResultMessage): void {
    this.writer = undefined
    const error = findFailure(result)
    this.tell({ type: 'turn-complete', ...(error && { error }) })
  }
}

function findFailure(result: SDKResultMessage) {
  if (!result.is_error) return undefined
  const message = result.subtype === 'success' ? result.result : result.errors.join('; ')
  return {
    name: 'ClaudeCodeResultError',
    message: message || `Claude Code error: ${result.subtype}`,
    stack: null,
  }
}

function describeTool(name: string): ToolDescription {
  const parsed = parseFunctionCallToolName(name)
  if (!parsed) return { type: 'provider' }
  const { serverPart: serverId, toolPart } = parsed
  return { type: 'mcp', name: toolPart, serverId, serverName: serverId }
}
