import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import {
  CallToolRequestSchema,
  type CallToolResult,
  ErrorCode,
  ListToolsRequestSchema,
  McpError,
} from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { PROGRAM_VERSION } from '../../core/program'

interface ToolDefinition<Input extends z.ZodObject> {
  name: string
  description: string
  input: Input
  /** A text is a result of its own. What it throws becomes a failed call that the model can read. */
  call(
    input: z.output<Input>,
    context: CallContext,
  ): CallToolResult | string | Promise<CallToolResult | string>
}

export interface CallContext {
  /** Aborted when the caller has lost interest. */
  signal: AbortSignal
}

export type ServerTool = Omit<ToolDefinition<z.ZodObject>, 'call'> & {
  call(input: never, context: CallContext): ReturnType<ToolDefinition<z.ZodObject>['call']>
}

/** Lets the compiler know the input of `call` from its schema. */
export const defineTool = <Input extends z.ZodObject>(tool: ToolDefinition<Input>): ServerTool => tool

/** An MCP server that offers tools and nothing else, as most of ours do. */
export function createToolServer(name: string, tools: readonly ServerTool[]): Server {
  const server = new Server({ name, version: PROGRAM_VERSION }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map(({ name, description, input }) => ({
      name,
      description,
      inputSchema: z.toJSONSchema(input, { io: 'input' }) as { type: 'object' },
    })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    const tool = tools.find(({ name }) => name === params.name)
    if (!tool) throw new McpError(ErrorCode.MethodNotFound, `Unknown tool: ${params.name}`)
    const input = tool.input.safeParse(params.arguments ?? {})
    if (!input.success) return failure(`Invalid arguments for ${tool.name}: ${z.prettifyError(input.error)}`)
    try {
      const result = await tool.call(input.data as never, { signal })
      return typeof result === 'string' ? { content: [{ type: 'text', text: result }] } : result
    } catch (error) {
      return failure(getErrorMessage(error))
    }
  })
  return server
}

const failure = (text: string): CallToolResult => ({ content: [{ type: 'text', text }], isError: true })
