import { sql } from 'drizzle-orm'
import { check, index, integer, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, json, sealedJson, uuidPrimaryKey } from '../columns'
import { holdsSecretAddress, holdsSecretArgument } from '../mixedValues'

type TextRecord = Record<string, string>

export const mcpServerTable = sqliteTable(
  'mcp_server',
  {
    id: uuidPrimaryKey(),
    name: text().notNull(),
    type: text({ enum: ['stdio', 'sse', 'streamableHttp', 'inMemory'] }),
    description: text(),
    /** Keys can stand in addresses and on command lines. Those without one stay readable where the seals can't be opened. */
    baseUrl: sealedJson<string | null>('mcp_server.base_url', null, holdsSecretAddress),
    command: text(),
    registryUrl: sealedJson<string | null>('mcp_server.registry_url', null, holdsSecretAddress),
    args: sealedJson<string[] | null>('mcp_server.args', null, holdsSecretArgument),
    env: sealedJson<TextRecord | null>('mcp_server.env', null),
    headers: sealedJson<TextRecord | null>('mcp_server.headers', null),
    provider: text(),
    providerUrl: text(),
    logoUrl: text(),
    tags: json<string[]>(),
    longRunning: bool(),
    /** In seconds. */
    timeout: integer(),
    dxtVersion: text(),
    dxtPath: text(),
    reference: text(),
    searchKey: text(),
    configSample: json<{ command: string; args: string[]; env?: TextRecord }>(),
    disabledTools: json<string[]>(),
    disabledAutoApproveTools: json<string[]>(),
    shouldConfig: bool(),
    sortOrder: integer().default(0),
    isActive: bool().notNull().default(false),
    installSource: text({ enum: ['builtin', 'manual', 'protocol', 'unknown'] }),
    isTrusted: bool(),
    trustedAt: integer(),
    installedAt: integer(),
    ...createUpdateTimestamps,
  },
  (t) => [
    index('mcp_server_name_idx').on(t.name),
    index('mcp_server_is_active_idx').on(t.isActive),
    index('mcp_server_sort_order_idx').on(t.sortOrder),
    check(
      'mcp_server_type_check',
      sql`type IS NULL OR type IN ('stdio', 'sse', 'streamableHttp', 'inMemory')`,
    ),
    check(
      'mcp_server_install_source_check',
      sql`install_source IS NULL OR install_source IN ('builtin', 'manual', 'protocol', 'unknown')`,
    ),
  ],
)
