import type { ToolSet } from 'ai'

import type { ToolEntry, ToolRegistry } from '../ToolRegistry'
import { createToolInspectTool } from './toolInspect'
import { createToolInvokeTool } from './toolInvoke'
import { createToolSearchTool } from './toolSearch'
import { serializeToolSchema } from './toolSignature'

/** Share of the context window that tools which may be put aside can take, in percent. */
const DEFER_THRESHOLD_PCT = 10
const FALLBACK_CONTEXT_WINDOW = 128_000
const MIN_AUTO_DEFER_COUNT = 8
/** Many services refuse requests with more than 128. */
const MAX_TOOLS = 100
const META_TOOLS_OVERHEAD_TOKENS = 800
const CHARS_PER_TOKEN = 4

interface ExposedTools {
  tools?: ToolSet
  /** What the model has to look for. */
  deferredEntries: ToolEntry[]
}

/** Where tools are too many or would fill too much of the context, the model gets three in their place that find and call them. */
export async function applyDeferExposition(
  tools: ToolSet | undefined,
  registry: ToolRegistry,
  contextWindow?: number,
): Promise<ExposedTools> {
  const names = Object.keys(tools ?? {})
  const candidates = names.flatMap((name) => registry.getByName(name) ?? [])
  const deferredNames = await shouldDefer(candidates, names.length, contextWindow)
  if (!tools || deferredNames.size === 0) return { tools, deferredEntries: [] }

  const allowed: ReadonlySet<string> = new Set(names)
  const inspected = new Set<string>()
  const inline = Object.entries(tools).filter(([name]) => !deferredNames.has(name))
  return {
    tools: {
      ...Object.fromEntries(inline),
      tool_search: createToolSearchTool(registry, deferredNames, inspected),
      tool_inspect: createToolInspectTool(registry, allowed, inspected),
      tool_invoke: createToolInvokeTool(registry, allowed, inspected),
    },
    deferredEntries: candidates.filter(({ name }) => deferredNames.has(name)),
  }
}

/** All tools that may be put aside, or none of them. */
async function shouldDefer(
  entries: readonly ToolEntry[],
  toolCount: number,
  contextWindow = 0,
): Promise<ReadonlySet<string>> {
  const always = entries.filter(({ defer }) => defer === 'always')
  const auto = entries.filter(({ defer }) => defer === 'auto')
  const window = contextWindow > 0 ? contextWindow : FALLBACK_CONTEXT_WINDOW
  const threshold = Math.floor((window * DEFER_THRESHOLD_PCT) / 100)
  const mayPay = auto.length >= MIN_AUTO_DEFER_COUNT
  const isTooMuch =
    mayPay &&
    (toolCount > MAX_TOOLS ||
      (await estimateAutoTokens(auto)) > Math.max(threshold, META_TOOLS_OVERHEAD_TOKENS))
  return new Set([...always, ...(isTooMuch ? auto : [])].map(({ name }) => name))
}

async function estimateAutoTokens(entries: readonly ToolEntry[]): Promise<number> {
  const lengths = await Promise.all(
    entries.map(async ({ name, tool: { description, inputSchema } }) => {
      const schema = JSON.stringify(await serializeToolSchema(inputSchema)) ?? ''
      return name.length + (typeof description === 'string' ? description.length : 0) + schema.length
    }),
  )
  return Math.ceil(lengths.reduce((sum, length) => sum + length, 0) / CHARS_PER_TOKEN)
}
