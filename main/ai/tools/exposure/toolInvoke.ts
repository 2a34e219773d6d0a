import { asSchema, type Tool, tool, type ToolExecutionOptions } from 'ai'
import { z } from 'zod'

import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../../core/logger'
import type { ToolEntry, ToolRegistry } from '../ToolRegistry'
import { findAllowedTool } from './toolInspect'
import { buildToolStub } from './toolSignature'

const logger = loggerService.withContext('ToolInvoke')

type CallOptions = ToolExecutionOptions<unknown>

/** Calls a tool that was put aside, as if the model had it. What needs the user's consent is not called this way. */
export function createToolInvokeTool(
  registry: ToolRegistry,
  allowedNames: ReadonlySet<string>,
  inspectedNames: Set<string>,
) {
  /** By the id of the outer call, for whoever tells the model of the output. */
  const validated = new Map<string, unknown>()
  return tool({
    description:
      "Call a single tool discovered via `tool_search` by name, passing arguments under `params`. If the tool hasn't been inspected, or the arguments don't match its schema, the call returns the tool signature — read it and call again with corrected params. Inspect first to skip that round-trip.",
    inputSchema: z.object({
      name: z.string().describe('Tool name as returned by tool_search'),
      params: z.record(z.string(), z.unknown()).optional().describe('Arguments of the tool'),
    }),
    inputExamples: [{ input: { name: 'web_search', params: { query: 'Vorelith latest release' } } }],
    async execute({ name, params = {} }, options): Promise<unknown> {
      const entry = findAllowedTool(registry, allowedNames, name)
      const { execute } = entry.tool
      if (!execute) throw new Error(`Tool ${name} has no execute handler`)
      if (await isApprovalGated(entry.tool, params, options)) {
        throw new Error(`Tool "${name}" requires user approval; call it directly instead of via tool_invoke.`)
      }
      if (!inspectedNames.has(name)) {
        inspectedNames.add(name)
        const stub = await buildToolStub(entry)
        throw new Error(
          `Tool "${name}" hasn't been inspected yet — its signature is below. Call tool_invoke again with params matching it:\n\n${stub}`,
        )
      }
      const input = await validateParams(entry, params)
      validated.set(options.toolCallId, input)
      return execute(input, { ...options, toolCallId: innerCallId(options.toolCallId, name) })
    },
    toModelOutput({ toolCallId, input, output }) {
      const { name, params = {} } = input
      const render = allowedNames.has(name) ? registry.getByName(name)?.tool.toModelOutput : undefined
      if (!render) return { type: 'json', value: (output ?? null) as never }
      return render({
        toolCallId: innerCallId(toolCallId, name),
        input: validated.get(toolCallId) ?? params,
        output,
      })
    },
  })
}

const innerCallId = (toolCallId: string, name: string) => `${toolCallId}::${name}`

async function isApprovalGated(inner: Tool, input: unknown, options: CallOptions): Promise<boolean> {
  const { needsApproval } = inner
  if (typeof needsApproval !== 'function') return needsApproval === true
  try {
    return await needsApproval(input as never, options as never)
  } catch (error) {
    logger.warn('needsApproval threw; treating tool as approval-gated', serializeError(error))
    return true
  }
}

async function validateParams(entry: ToolEntry, params: unknown): Promise<unknown> {
  const result = await asSchema(entry.tool.inputSchema).validate?.(params)
  if (!result) return params
  if (result.success) return result.value
  const stub = await buildToolStub(entry)
  throw new Error(
    `Invalid params for "${entry.name}": ${result.error.message}\n\nExpected signature:\n${stub}`,
  )
}
