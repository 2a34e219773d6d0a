import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import {
  CallToolRequestSchema,
  type CallToolResult,
  ErrorCode,
  ListToolsRequestSchema,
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

interface CallContext {
  /** Aborted when the caller has lost interest. */
  signal: AbortSignal
}

export type ServerTool = Omit<ToolDefinition<z.ZodObject>, 'call'> & {
  call(input: never, context: CallContext): ReturnType<ToolDefinition<z.ZodObject>['call']>
}

/** Lets the compiler know the input of `call` from its schema. */
export const defineTool = <Input extends z.ZodObject>(tool: ToolDefinition<Input>): ServerTool => tool

interface ToolServerOptions {
  version?: string
  /** What a failed call answers; what it throws fails the request itself. By default the model reads the message. */
  fail?(error: unknown, tool: string): CallToolResult
}

/** Fails the request itself. The client names the code; an `McpError` from here would name it once more. */
export class RequestError extends Error {
  constructor(
    readonly code: ErrorCode,
    message: string,
  ) {
    super(message)
  }
}

/** The model has named a tool that isn't there. */
export class UnknownToolError extends RequestError {
  constructor(tool: string) {
    super(ErrorCode.MethodNotFound, `Unknown tool: ${tool}`)
  }
}

export class InvalidArgumentsError extends Error {
  constructor(
    tool: string,
    override readonly cause: z.ZodError,
  ) {
    super(`Invalid arguments for ${tool}: ${z.prettifyError(cause)}`)
  }
}

/** An MCP server that offers tools and nothing else, as most of ours do. */
export function createToolServer(
  name: string,
  tools: readonly ServerTool[],
  { version = PROGRAM_VERSION, fail = tellModel }: ToolServerOptions = {},
): Server {
  const server = new Server({ name, version }, { capabilities: { tools: {} } })
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: tools.map(({ name, description, input }) => ({
      name,
      description,
      inputSchema: z.toJSONSchema(input, { io: 'input' }) as { type: 'object' },
    })),
  }))
  server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    try {
      const tool = tools.find((other) => other.name === params.name)
      if (!tool) throw new UnknownToolError(params.name)
      const input = tool.input.safeParse(params.arguments ?? {})
      if (!input.success) throw new InvalidArgumentsError(tool.name, input.error)
      const result = await tool.call(input.data as never, { signal })
      return typeof result === 'string' ? textResult(result) : result
    } catch (error) {
      return fail(error, params.name)
    }
  })
  return server
}

export const textResult = (text: string, isError = false): CallToolResult => ({
  content: [{ type: 'text', text }],
  ...(isError && { isError }),
})

function tellModel(error: unknown): CallToolResult {
  if (error instanceof UnknownToolError) throw error
  return textResult(getErrorMessage(error), true)
}
