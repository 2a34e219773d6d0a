import { createHash } from 'node:crypto'

import type { McpServerRecord } from '@shared/data/mcp'

/** One way to reach a server: another after every change that matters to the connection. */
export function getServerKey(server: McpServerRecord): string {
  const { id, type, baseUrl, command, args, env, headers, registryUrl, dxtPath } = server
  const name = type === 'inMemory' ? server.name : undefined
  const shape = JSON.stringify([type, name, baseUrl, command, args, env, headers, registryUrl, dxtPath])
  return `${id}:${createHash('sha256').update(shape).digest('hex').slice(0, 16)}`
}

export const isServerKeyForId = (serverKey: string, serverId: string): boolean =>
  serverKey.startsWith(`${serverId}:`)
