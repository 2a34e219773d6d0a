import { tool } from 'ai'
import { z } from 'zod'

import type { ToolEntry, ToolRegistry } from '../ToolRegistry'
import { buildToolStub } from './toolSignature'

export const createToolInspectTool = (
  registry: ToolRegistry,
  allowedNames: ReadonlySet<string>,
  inspectedNames: Set<string>,
) =>
  tool({
    description:
      'Get a single tool signature as a JSDoc stub — its description and parameter shapes. Use it before `tool_invoke` to confirm parameter names and shapes and avoid a guess-and-retry.',
    inputSchema: z.object({ name: z.string().describe('Tool name as returned by tool_search') }),
    inputExamples: [{ input: { name: 'web_search' } }],
    async execute({ name }) {
      const stub = await buildToolStub(findAllowedTool(registry, allowedNames, name))
      inspectedNames.add(name)
      return stub
    },
    toModelOutput: ({ output }) => ({ type: 'text', value: output }),
  })

/** Only what this request may use, though the registry knows more. */
export function findAllowedTool(
  registry: ToolRegistry,
  allowedNames: ReadonlySet<string>,
  name: string,
): ToolEntry {
  if (!allowedNames.has(name)) throw new Error(`Tool not available in this request: ${name}`)
  const entry = registry.getByName(name)
  if (!entry) throw new Error(`Tool not found: ${name}`)
  return entry
}
