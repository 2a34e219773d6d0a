import { tool } from 'ai'
import { z } from 'zod'

import type { ToolEntry, ToolRegistry } from '../ToolRegistry'
import { serializeToolSchema } from './toolSignature'

interface FoundTool {
  name: string
  description: string
  inputSchema?: object
}
interface FoundNamespace {
  namespace: string
  tools: FoundTool[]
}

export const createToolSearchTool = (
  registry: ToolRegistry,
  deferredNames: ReadonlySet<string>,
  inspectedNames: Set<string>,
) =>
  tool({
    description:
      'Discover available tools by namespace. This is tool discovery (NOT web search). Tools are grouped by domain (web, kb, mcp:gmail, ...). Omit `query` to browse all. Inspect a name returned here with `tool_inspect`, then call it with `tool_invoke`.',
    inputSchema: z.object({
      query: z
        .string()
        .optional()
        .describe('Substring match against tool name, description, and namespace (case-insensitive)'),
      namespace: z.string().optional().describe('Restrict the result to a single namespace'),
      verbose: z
        .boolean()
        .default(false)
        .describe('Include each tool full input schema in the result (more tokens)'),
    }),
    inputExamples: [
      { input: { query: 'gmail', verbose: false } },
      { input: { namespace: 'web', verbose: true } },
    ],
    async execute({ query, namespace, verbose }) {
      const describe = async ({
        name,
        description,
        tool: { inputSchema },
      }: ToolEntry): Promise<FoundTool> => {
        const schema = verbose ? await serializeToolSchema(inputSchema) : undefined
        if (!schema) return { name, description }
        inspectedNames.add(name)
        return { name, description, inputSchema: schema }
      }
      const groups = await Promise.all(
        [...registry.getByNamespace({ query, namespace })].map(async ([name, entries]) => ({
          namespace: name,
          tools: await Promise.all(entries.filter((entry) => deferredNames.has(entry.name)).map(describe)),
        })),
      )
      return { matchedNamespaces: groups.filter(({ tools }) => tools.length > 0) }
    },
    toModelOutput: ({ output }) => ({ type: 'text', value: formatSearchForModel(output.matchedNamespaces) }),
  })

function formatSearchForModel(groups: readonly FoundNamespace[]): string {
  if (groups.length === 0) {
    return 'No tools matched. Broaden `query`, or omit it to browse all namespaces.'
  }
  return groups
    .flatMap(({ namespace, tools }) => [
      namespace,
      ...tools.flatMap(({ name, description, inputSchema }) => [
        `  - ${name} — ${description}`,
        ...(inputSchema ? [`    input: ${JSON.stringify(inputSchema)}`] : []),
      ]),
    ])
    .join('\n')
}
