import type { McpServerRecord } from '@shared/data/mcp'

import { type ContextLogger, loggerService } from '../../core/logger'

const logger = loggerService.withContext('McpRuntimeService')

/** Every line says whose it is. */
export function getServerLogger(
  server?: McpServerRecord,
  extra: Record<string, unknown> = {},
): ContextLogger {
  const fields = server && {
    serverName: server.name,
    serverId: server.id,
    baseUrl: server.baseUrl && withoutSecrets(server.baseUrl),
    type: server.type ?? (server.command ? 'stdio' : server.baseUrl ? 'http' : 'inmemory'),
  }
  const say =
    (level: keyof ContextLogger) =>
    (message: string, ...values: unknown[]) =>
      logger[level](message, { ...fields, ...extra }, ...values)
  return {
    error: say('error'),
    warn: say('warn'),
    info: say('info'),
    debug: say('debug'),
    verbose: say('verbose'),
    silly: say('silly'),
  }
}

/** Many hosted servers take their key in the query. */
function withoutSecrets(address: string): string | undefined {
  const url = URL.parse(address)
  return url ? url.origin + url.pathname : undefined
}
