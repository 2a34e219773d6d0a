import type { HookCallback, Options } from '@anthropic-ai/claude-agent-sdk'

import { wrapSteerReminder } from '../../ai/stream/turns/steerReminder'
import { application } from '../../core/application'

/**
 * Around each call of a tool the agent hears what the person has said meanwhile. Behind the call as well as before it:
 * a command may run for minutes.
 */
export function steerHooks(sessionId: string): Required<Pick<NonNullable<Options['hooks']>, Event>> {
  const matchers = [{ hooks: [injectSteers(sessionId)] }]
  return { PreToolUse: matchers, PostToolUse: matchers, PostToolUseFailure: matchers }
}

type Event = 'PreToolUse' | 'PostToolUse' | 'PostToolUseFailure'

const injectSteers =
  (sessionId: string): HookCallback =>
  async (input) => {
    // What is said to the agent is not for those whom it has sent.
    const isForAgent = !('agent_id' in input && input.agent_id)
    const text = isForAgent ? application.get('AgentSessionRuntimeService').takeSteers(sessionId) : undefined
    if (text === undefined) return {}
    const hookEventName = input.hook_event_name as Event
    return { hookSpecificOutput: { hookEventName, additionalContext: wrapSteerReminder(text) } }
  }
