import type { McpServerLogEntry } from '@shared/ipc/mcp'

const MAX_LINES = 200

/** In the order of their times, each once. A server that has ended takes its history with it; what is shown stays. */
export function mergeServerLogs(
  history: readonly McpServerLogEntry[],
  current: readonly McpServerLogEntry[],
): readonly McpServerLogEntry[] {
  const identify = ({ timestamp, level, source = '', message }: McpServerLogEntry) =>
    [timestamp, level, source, message].join(':')
  const known = new Set(current.map(identify))
  const fresh = history.filter((entry) => !known.has(identify(entry)))
  if (fresh.length === 0) return current
  return [...current, ...fresh].sort((a, b) => a.timestamp - b.timestamp).slice(-MAX_LINES)
}

export function mapLogLevelClass(level: string): string {
  if (level === 'error' || level === 'stderr') return 'text-destructive'
  if (level === 'warn' || level === 'warning') return 'text-warning'
  return level === 'info' || level === 'stdout' ? 'text-info' : 'text-muted-foreground'
}
