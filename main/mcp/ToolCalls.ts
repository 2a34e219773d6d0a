import { randomUUID } from 'node:crypto'

import type { Client } from '@modelcontextprotocol/sdk/client/index.js'

import { isToolDisabled, type McpServerRecord } from '@shared/data/mcp'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'
import { isRecord } from '@shared/utils/isRecord'

import { withSpanFunc } from '../ai/observability/spans'
import type { McpCallResult } from '../ai/tools/mcp/mcpToolEntry'
import { application } from '../core/application'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { mcpServerService } from '../data/mcp/McpServerService'
import { redactSensitive } from './logs/redactSensitive'
import { getServerLogger } from './logs/serverLogger'

export interface ToolCall {
  name: string
  /** An object, or its JSON. */
  args?: unknown
  callId?: string
}

type UseServer = <Value>(server: McpServerRecord, fn: (client: Client) => Promise<Value>) => Promise<Value>

const TIMEOUT_MS = 60_000
/** With all the time that signs of progress have gained. */
const LONG_RUNNING_TIMEOUT_MS = 600_000

/** The calls of tools that are under way, each with a way to end it. */
export class ToolCalls {
  private readonly activeToolCalls = new Map<string, AbortController>()

  constructor(private readonly use: UseServer) {}

  call(server: McpServerRecord, { name, args, callId = randomUUID() }: ToolCall): Promise<McpCallResult> {
    const { id, type, description } = server
    // No more of the record: it holds keys, and spans are written to files.
    const input = { server: { id, name: server.name, type, description }, name, args }
    return withSpanFunc(`${server.name}.${name}`, 'MCP', () => this.run(server, name, args, callId), [input])
  }

  abort(callId: string): boolean {
    const call = this.activeToolCalls.get(callId)
    call?.abort(new Error('The call was stopped'))
    return this.activeToolCalls.delete(callId)
  }

  abortAll(): void {
    for (const callId of this.activeToolCalls.keys()) this.abort(callId)
  }

  private async run(given: McpServerRecord, name: string, args: unknown, callId: string) {
    const logger = getServerLogger(given, { tool: name, callId })
    const abort = new AbortController()
    this.activeToolCalls.set(callId, abort)
    try {
      logger.debug('Calling tool', redactSensitive(args))
      const parsed = parseArguments(name, args)
      // The person may have switched it off since the model was told of it.
      const server = readCurrent(given)
      if (isToolDisabled(server, { name })) throw new Error(`MCP tool is disabled: ${name}`)
      const { longRunning = false, timeout } = server
      const called = this.use(server, async (client) => {
        const { requestToolCall } = await import('./requests')
        return requestToolCall(client, name, parsed, {
          timeout: timeout ? timeout * 1000 : TIMEOUT_MS,
          resetTimeoutOnProgress: longRunning,
          maxTotalTimeout: longRunning ? LONG_RUNNING_TIMEOUT_MS : undefined,
          signal: abort.signal,
          onprogress: ({ progress, total }) => {
            const ratio = progress / (total || 1)
            logger.debug(`Progress: ${ratio}`)
            const told = { callId, progress: ratio }
            application.get('IpcApiService').broadcast('mcp.tool.call_progress', told)
          },
        })
      })
      // The server may still be starting.
      return withoutSecretsInRefusal(await raceWithAbort(called, abort.signal))
    } catch (error) {
      logger.error('Error calling tool', error)
      const message = getErrorMessage(error)
      const shown = hideSecrets(message)
      throw shown === message ? error : new Error(shown)
    } finally {
      this.activeToolCalls.delete(callId)
    }
  }
}

/** Servers repeat the key that they refuse. The model is told of it, and the conversation keeps it. */
function withoutSecretsInRefusal(result: McpCallResult): McpCallResult {
  if (!result.isError || !Array.isArray(result.content)) return result
  const content = result.content.map((item: unknown) =>
    isRecord(item) && typeof item['text'] === 'string' ? { ...item, text: hideSecrets(item['text']) } : item,
  )
  return { ...result, content }
}

function parseArguments(tool: string, args: unknown): Record<string, unknown> {
  if (typeof args !== 'string') return isRecord(args) ? args : {}
  if (!args.trim()) return {}
  try {
    return JSON.parse(args) as Record<string, unknown>
  } catch (error) {
    throw new Error(`Invalid JSON tool arguments for ${tool}: ${getErrorMessage(error)}`, { cause: error })
  }
}

function readCurrent(server: McpServerRecord): McpServerRecord {
  try {
    return mcpServerService.getById(server.id)
  } catch {
    return server // It isn't stored, or was deleted: the connection will tell.
  }
}
