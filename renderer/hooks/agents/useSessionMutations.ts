import type {
  AgentSession,
  AgentSessionWorkspaceSource,
  CreateAgentSession,
  UpdateAgentSession,
} from '@shared/data/agent'
import { useMemo } from 'react'

import { useMutation } from '../dataApi'

const refresh = ['/agent-sessions', '/agent-sessions/*']
const withWorkspaces = [...refresh, '/agent-workspaces']

/** Functions that create and change agent sessions. They reject with the data API's error. */
export function useSessionMutations() {
  const { trigger: create } = useMutation('POST', '/agent-sessions', { refresh: withWorkspaces })
  const { trigger: patch } = useMutation('PATCH', '/agent-sessions/:sessionId', { refresh })
  const { trigger: move } = useMutation('PUT', '/agent-sessions/:sessionId/workspace', {
    refresh: withWorkspaces,
  })
  const { trigger: findWorkspace } = useMutation('POST', '/agent-workspaces', {
    refresh: ['/agent-workspaces'],
  })
  return useMemo(
    () => ({
      createSession: (body: CreateAgentSession): Promise<AgentSession> => create({ body }),
      updateSession: (sessionId: string, body: UpdateAgentSession): Promise<AgentSession> =>
        patch({ params: { sessionId }, body }),
      /** Possible only before the first message. */
      setSessionWorkspace: (sessionId: string, body: AgentSessionWorkspaceSource): Promise<AgentSession> =>
        move({ params: { sessionId }, body }),
      /** Returns the workspace of a folder, and creates it if there is none. */
      workspaceOfFolder: (path: string) => findWorkspace({ body: { path } }),
    }),
    [create, patch, move, findWorkspace],
  )
}
