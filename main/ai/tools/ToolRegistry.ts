import type { Tool } from 'ai'

import { serializeError } from '@shared/ai/serializedError'
import type { Assistant } from '@shared/data/assistant'
import type { ImageGenerationSupport } from '@shared/data/model'
import type { WebToolRoutes } from '@shared/data/provider'

import { loggerService } from '../../core/logger'
import type { ToolOutputCodec } from '../context/codecs'

const logger = loggerService.withContext('ToolRegistry')

/** What a request is like, for the choice of its tools. */
export interface ToolScope {
  assistant?: Assistant
  /** The model that makes pictures, when one is set. */
  paintingModel?: { uniqueModelId: string; support?: ImageGenerationSupport }
  mcpToolIds: ReadonlySet<string>
  hasFileAttachments: boolean
  hasAnyKnowledgeBase: boolean
  knowledgeBaseIds: readonly string[]
  webToolRoutes: WebToolRoutes
  /** Large outputs of other tools may be put aside in this request, or have been before. */
  mayReadPersistedOutputs?: boolean
}

export interface ToolEntry {
  /** As the model calls it. A later entry of the same name takes its place. */
  name: string
  /** Where a model that looks for tools finds it: "web", "file", "mcp:" and a server's name. */
  namespace: string
  /** One line for that search; what the model is told of the tool itself stands in `tool`. */
  description: string
  /** Whether it may be put aside until a model looks for it. */
  defer: 'never' | 'auto' | 'always'
  tool: Tool
  /** Whether a request takes it along. One tool too many costs some models the service's own web search. */
  applies(scope: ToolScope): boolean
  /** Whether it could do its work if it were called now, with what the user has set up. Absent: always. */
  isReady?(): boolean | Promise<boolean>
  /** For tools that differ from request to request; takes the place of `tool`. */
  buildTool?(scope: ToolScope): Tool
  /** False: its outputs stay whole. */
  truncatable?: boolean
  /** For outputs whose long texts alone are put aside, while the rest stays. */
  codec?: ToolOutputCodec
}

interface ToolFilter {
  namespace?: string
  query?: string
}

/** Every tool that can be offered to a model. */
export class ToolRegistry {
  private readonly entries: Map<string, ToolEntry>

  constructor(entries: readonly ToolEntry[] = []) {
    this.entries = new Map(entries.map((entry) => [entry.name, entry]))
  }

  register(entry: ToolEntry): void {
    this.entries.set(entry.name, entry)
  }

  deregister(name: string): boolean {
    return this.entries.delete(name)
  }

  getByName(name: string): ToolEntry | undefined {
    return this.entries.get(name)
  }

  has(name: string): boolean {
    return this.entries.has(name)
  }

  /** False for a tool that isn't there, or fails to say. */
  async isReady(name: string): Promise<boolean> {
    const entry = this.entries.get(name)
    if (!entry) return false
    try {
      return (await entry.isReady?.()) ?? true
    } catch (error) {
      logger.warn(`tool ${name} can not say whether it is ready`, serializeError(error))
      return false
    }
  }

  /** By name. The query may stand in name, description or namespace. */
  getAll({ namespace, query = '' }: ToolFilter = {}): ToolEntry[] {
    const wanted = query.toLowerCase()
    return [...this.entries.values()]
      .filter((entry) => namespace === undefined || entry.namespace === namespace)
      .filter((entry) =>
        [entry.name, entry.description, entry.namespace].some((text) => text.toLowerCase().includes(wanted)),
      )
      .sort((a, b) => a.name.localeCompare(b.name))
  }

  getByNamespace(filter?: ToolFilter): Map<string, ToolEntry[]> {
    return Map.groupBy(this.getAll(filter), (entry) => entry.namespace)
  }

  /** The tools of one request. A tool that can't say whether it takes part doesn't. */
  selectActive(scope: ToolScope): ToolEntry[] {
    return this.getAll().flatMap((entry) => {
      try {
        if (!entry.applies(scope)) return []
        return entry.buildTool ? { ...entry, tool: entry.buildTool(scope) } : entry
      } catch (error) {
        logger.warn(
          `tool ${entry.name} request materialization threw; treating as inactive`,
          serializeError(error),
        )
        return []
      }
    })
  }
}

/** The application's own tools, and those of the MCP servers as far as a request has asked for them. */
export const registry = new ToolRegistry()
