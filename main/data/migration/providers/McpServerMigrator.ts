import { type CreateMcpServer, CreateMcpServerSchema, type McpServerType } from '@shared/data/mcp'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'

import { mcpServerTable } from '../../db/schema'
import { McpServerService } from '../../mcp/McpServerService'
import { keepValidFields } from '../keepValidFields'
import { readList, readText } from '../legacyValues'
import type { MigrationContext, Migrator } from '../types'

/** MCP servers, in their order. Each gets a new id. */
export class McpServerMigrator implements Migrator {
  readonly id = 'mcp_server'
  private listed: unknown[] = []

  prepare({ old }: MigrationContext): number {
    this.listed = readList(old.find('mcpServers'))
    return this.listed.length
  }

  execute({ database, ids, skip }: MigrationContext): void {
    const service = new McpServerService(database)
    for (const server of this.listed) {
      if (!isRecord(server)) {
        skip('damaged', '')
        continue
      }
      const { id } = service.create(transformMcpServer(server))
      // Of two with the same id nobody can tell which one was meant; the first then.
      if (!ids.get('mcpServer', server['id'])) ids.set('mcpServer', String(server['id']), id)
    }
  }

  validate({ database }: MigrationContext): number {
    return database.getDb().select({ count: count() }).from(mcpServerTable).get()!.count
  }
}

function transformMcpServer(server: Record<string, unknown>): CreateMcpServer {
  const { type, url, env, headers, args, command } = server
  const baseUrl = readText(server['baseUrl']) ?? readText(url)
  return {
    ...keepValidFields(CreateMcpServerSchema, {
      ...server,
      type: toMcpServerType(type),
      baseUrl,
      env: toTexts(env),
      headers: toTexts(headers),
      args: readList(args).map(toText),
    }),
    // An address may hold a key, and names are shown everywhere.
    name: readText(server['name']) ?? readText(command) ?? hostOf(baseUrl) ?? 'MCP',
  }
}

const hostOf = (address = ''): string | undefined => URL.parse(address)?.hostname || undefined

/** People write the same type in several ways, since other programs do. */
function toMcpServerType(type: unknown): McpServerType | undefined {
  return TYPES[
    String(type)
      .toLowerCase()
      .replaceAll(/[^a-z]/g, '')
  ]
}

const TYPES: Partial<Record<string, McpServerType>> = {
  stdio: 'stdio',
  sse: 'sse',
  http: 'streamableHttp',
  streamablehttp: 'streamableHttp',
  inmemory: 'inMemory',
}

/** A port or a switch among them may be no text. */
const toTexts = (record: unknown): Record<string, string> | undefined =>
  isRecord(record)
    ? Object.fromEntries(Object.entries(record).map(([name, value]) => [name, toText(value)]))
    : undefined

const toText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value ?? ''))
