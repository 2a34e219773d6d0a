import { parseFunctionCallToolName } from '@shared/ai/toolNames'
import {
  getPartParentToolCallId,
  getToolNameFromPart,
  isToolUIPart,
  type MessagePart,
  readZentriMeta,
  STOPPED_CALL_ERROR,
  type ToolPart,
  type ToolPartState,
} from '@shared/data/message'

import {
  extractOutputMetadata,
  isErrorResult,
  readToolMetadata,
  toErrorResult,
  type ToolMetadata,
  type ToolType,
} from './outputMetadata'
import { GENERATE_IMAGE_TOOL_NAME, isMetaToolName, isValidAgentToolsType } from './toolNames'

export type ToolStatus =
  | 'streaming'
  | 'invoking'
  | 'pending'
  | 'waiting'
  | 'done'
  | 'error'
  | 'cancelled'
  | 'denied'
  | 'stopped'

export interface ToolDescriptor {
  id: string
  name: string
  type: ToolType
  description?: string
  serverId?: string
  serverName?: string
}

export interface McpToolDescriptor extends ToolDescriptor {
  type: 'mcp'
  serverId: string
  serverName: string
}

/** A call of a tool, as all views of tools see it. */
export interface ToolResponse {
  id: string
  tool: ToolDescriptor
  arguments: unknown
  status: ToolStatus
  response: unknown
  toolCallId: string
  /** The call of a subagent to which it belongs. */
  parentToolUseId?: string
  /** What there is of the arguments while they are being written. */
  partialArguments?: string
}

const STATUSES: Record<ToolPartState, ToolStatus> = {
  'input-streaming': 'streaming',
  'input-available': 'invoking',
  'approval-requested': 'pending',
  'approval-responded': 'pending',
  'output-available': 'done',
  'output-error': 'error',
  'output-denied': 'denied',
  cancelled: 'cancelled',
}

const getStatus = ({ state, errorText }: ToolPart): ToolStatus =>
  state === 'output-error' && errorText === STOPPED_CALL_ERROR ? 'stopped' : (STATUSES[state] ?? 'pending')

/** Nobody knows yet how it ends. */
export const isActiveStatus = (status: ToolStatus | undefined): boolean =>
  status === 'streaming' || status === 'invoking' || status === 'waiting' || status === 'pending'

export const hasFailed = ({ status, response }: Pick<ToolResponse, 'status' | 'response'>): boolean =>
  status === 'error' || isErrorResult(response)

/** Refused or stopped: what was to be done has not been done. */
export const isGivenUp = (status: ToolStatus): boolean =>
  status === 'cancelled' || status === 'denied' || status === 'stopped'

/** Undefined for parts that are no calls. The fallback names a call that its model has given no id. */
export function buildToolResponseFromPart(part: MessagePart, fallbackId?: string): ToolResponse | undefined {
  if (!isToolUIPart(part)) return undefined
  const id = part.toolCallId || fallbackId
  if (!id) return undefined
  const name = getToolNameFromPart(part)
  const status = getStatus(part)
  const noted = readZentriMeta(part)?.tool ?? readToolMetadata('toolMetadata' in part && part.toolMetadata)
  const { response, metadata = noted } = extractOutputMetadata(part.output)
  const type = resolveToolType(part, name, metadata)
  const parentToolUseId = getPartParentToolCallId(part)
  const isUnfinished = status === 'streaming' || status === 'invoking'
  return {
    id,
    tool: type === 'mcp' ? buildMcpToolDescriptor(name, metadata) : { id: `${id}:${name}`, name, type },
    arguments: part.input,
    status,
    response: status === 'error' ? toErrorResult(part.errorText ?? '') : response,
    toolCallId: id,
    ...(parentToolUseId && { parentToolUseId }),
    ...(isUnfinished && typeof part.input === 'string' && { partialArguments: part.input }),
  }
}

function resolveToolType(part: ToolPart, name: string, metadata: ToolMetadata | undefined): ToolType {
  if (isMetaToolName(name)) return 'builtin'
  if (metadata?.type) return metadata.type
  if (parseFunctionCallToolName(name)) return 'mcp'
  if (name === GENERATE_IMAGE_TOOL_NAME) return 'builtin'
  const isRunElsewhere =
    part.providerExecuted || part.callProviderMetadata?.['claude-code'] || readZentriMeta(part)?.transport
  if (isRunElsewhere) return 'provider'
  if (part.type !== 'dynamic-tool') return 'builtin'
  return isValidAgentToolsType(name) ? 'provider' : 'mcp'
}

function buildMcpToolDescriptor(name: string, metadata: ToolMetadata = {}): McpToolDescriptor {
  const parsed = parseFunctionCallToolName(name)
  const serverId = metadata.serverId ?? parsed?.serverPart ?? 'unknown'
  return {
    id: `${serverId}__${name}`,
    name: metadata.name ?? parsed?.toolPart ?? name,
    description: metadata.description,
    type: 'mcp',
    serverId,
    serverName: metadata.serverName ?? parsed?.serverPart ?? 'MCP',
  }
}

/** How the model has called it: "mcp__files__readFile", where a person reads "readFile". */
export const getCallName = ({ id, name, type, serverId = '' }: ToolDescriptor): string =>
  type === 'mcp' ? id.slice(serverId.length + '__'.length) : name
