import type { Server } from '@modelcontextprotocol/sdk/server/index.js'

import type { SessionContext } from '../settings/SessionContext'

type BuildServer = (context: SessionContext) => Server | Promise<Server>

/**
 * Our own tools for agents, by the names of their servers. Every program of a session gets servers of its own, which are
 * gone with it: what must last is kept outside them, and what may change meanwhile is read at each call.
 *
 *     'agent-memory': async (context) => (await import('../memory/memoryServer')).createMemoryServer(context),
 *
 * Whether a tool runs at once or asks the person first stands in `settings/toolAccess.ts`: one that isn't named there
 * always asks.
 */
export const AGENT_SERVERS: Readonly<Record<string, BuildServer>> = {
  'zentri-tools': async (context) => (await import('./builtinTools')).createBuiltinToolServer(context),
  'agent-memory': async (context) => (await import('../memory/memoryServer')).createMemoryServer(context),
  skills: async (context) => (await import('../skills/skillServer')).createSkillServer(context),
}

/** The application's own assistant has these besides. */
export const ASSISTANT_SERVERS: Readonly<Record<string, BuildServer>> = {
  assistant: async (context) => (await import('./assistant/assistantServer')).createAssistantServer(context),
  'assistant-files': async (context) =>
    (await import('./assistant/fileServer')).createAssistantFileServer(context),
}
