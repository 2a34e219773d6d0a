import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { createHash } from 'node:crypto'

import { isRecord } from '@shared/utils/isRecord'

/** How a program is ended and heard belongs to whoever starts it. */
const OF_ONE_START = ['abortController', 'spawnClaudeCodeProcess', 'stderr'] as const
/** A key for each start, or one of several of the same account. */
const ROTATING_CREDENTIAL_ENV_KEYS = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN']
/** They may hold a key that the person has written there. */
const HASHED_CREDENTIAL_ENV_KEYS = ['ANTHROPIC_CUSTOM_HEADERS', 'CLAUDE_CODE_OAUTH_TOKEN']

/** Two programs with the same one do the same: whichever was started first can serve the other's turn. */
export function createClaudeCodeWarmQuerySignature(
  options: Options,
  credentialsFingerprint: string | undefined,
  knowledgeBaseIds: readonly string[] = [],
): string {
  const { mcpServers, ...rest } = sanitizeSensitiveEnvForSignature(stripWarmQueryOptions(options))
  const signed = { ...rest, ...(mcpServers && { mcpServers: sanitizeMcpServersForSignature(mcpServers) }) }
  return JSON.stringify({
    options: normalizeForSignature(signed),
    credentials: credentialsFingerprint ?? null,
    knowledgeBaseIds: knowledgeBaseIds.toSorted(),
  })
}

const stripWarmQueryOptions = (options: Options): Options =>
  Object.fromEntries(
    Object.entries(options).filter(([name]) => !(OF_ONE_START as readonly string[]).includes(name)),
  )

/** The order of members says nothing, and what can't be compared has a name in its place. */
export function normalizeForSignature(value: unknown, visited = new Set<object>()): unknown {
  if (typeof value === 'function') return '[function]'
  if (typeof value !== 'object' || value === null) return value
  if (visited.has(value)) return '[circular]'
  visited.add(value)
  if (Array.isArray(value)) return value.map((member) => normalizeForSignature(member, visited))
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, member]) => [name, normalizeForSignature(member, visited)]),
  )
}

/** Each program has servers of its own, which do the same where they are called the same. */
export function sanitizeMcpServersForSignature(servers: unknown): unknown {
  if (!isRecord(servers)) return servers
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => {
      if (!isRecord(server) || !('instance' in server)) return [name, server]
      const { instance: _, ...rest } = server
      return [name, rest]
    }),
  )
}

export function sanitizeSensitiveEnvForSignature(options: Options): Options {
  const env = Object.entries(options.env ?? {})
  const isSensitive = ([name]: [string, unknown]) =>
    ROTATING_CREDENTIAL_ENV_KEYS.includes(name) || HASHED_CREDENTIAL_ENV_KEYS.includes(name)
  if (!env.some(isSensitive)) return options
  const kept = env
    .filter(([name]) => !ROTATING_CREDENTIAL_ENV_KEYS.includes(name))
    .map(([name, value]) => [
      name,
      HASHED_CREDENTIAL_ENV_KEYS.includes(name) && value ? digest(value) : value,
    ])
  return { ...options, env: Object.fromEntries(kept) as Options['env'] }
}

const digest = (text: string): string => createHash('sha256').update(text).digest('hex')
