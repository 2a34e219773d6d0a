import type { Options } from '@anthropic-ai/claude-agent-sdk'

import type { SessionContext } from './SessionContext'

export async function buildSystemPrompt({ agent }: SessionContext): Promise<Options['systemPrompt']> {
  return { type: 'preset', preset: 'claude_code', append: agent.instructions }
}
