import type { Options } from '@anthropic-ai/claude-agent-sdk'

import type { SessionContext } from './SessionContext'

/** Tools beyond the program's own. Each program gets servers of its own: two can't share one. */
export async function buildMcpServers(_context: SessionContext): Promise<Options['mcpServers']> {
  return {}
}
