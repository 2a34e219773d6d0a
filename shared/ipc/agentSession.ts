import { z } from 'zod'

import { type Agent, type AgentSession, CreateAgentSchema } from '../data/agent'
import { defineRoute, nothing } from './define'

const SessionSchema = z.strictObject({ sessionId: z.string().min(1) })

export const agentSessionRoutes = {
  /** Creates an agent together with the folder that is its memory. */
  'ai.agent.create': defineRoute({ input: CreateAgentSchema, output: z.custom<Agent>() }),
  /** Starts the agent's program ahead of the first message, so that the answer begins sooner. */
  'ai.agent.session.prime': defineRoute({ input: SessionSchema, output: nothing }),
  /** The result is written to the shared cache, under "agent.session.context_usage". */
  'ai.agent.session.refresh_context_usage': defineRoute({ input: SessionSchema, output: nothing }),
  /** Returns false when the task no longer exists. */
  'ai.agent.session.stop_background_task': defineRoute({
    input: SessionSchema.extend({ taskId: z.string().min(1) }),
    output: z.boolean(),
  }),
  /** Starts a session with the application's own assistant, which collects feedback on the application. */
  'ai.agent.feedback.create_session': defineRoute({ input: nothing, output: z.custom<AgentSession>() }),
}
