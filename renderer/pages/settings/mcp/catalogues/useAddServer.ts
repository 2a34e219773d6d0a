import type { CreateMcpServer, McpServerRecord } from '@shared/data/mcp'
import { useState } from 'react'

import { useMcpServerMutations, useMcpServers } from '@renderer/hooks/mcpServers'
import { tellFailure } from '@renderer/services/tellFailure'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { isSameMcpServerCandidate } from '../servers'
import { useServerActions } from '../useServerActions'

/** Adds a server of a catalogue, and knows which are in the list already. */
export function useAddServer() {
  const { mcpServers } = useMcpServers()
  const { createMcpServer } = useMcpServerMutations()
  const { switchServer } = useServerActions()
  const navigate = useTabNavigate()
  const [adding, setAdding] = useState<CreateMcpServer>()
  const open = ({ id }: McpServerRecord) => navigate(`/settings/mcp/settings/${id}`)

  const add = async (candidate: CreateMcpServer) => {
    setAdding(candidate)
    try {
      const server = await createMcpServer({ ...candidate, isActive: false })
      // Some need to be told something first.
      if (candidate.shouldConfig) open(server)
      else if (candidate.isActive) void switchServer(server, true)
    } catch (error) {
      tellFailure(error)
    } finally {
      setAdding(undefined)
    }
  }
  return {
    add,
    adding,
    open,
    findAdded: (candidate: CreateMcpServer) =>
      mcpServers.find((server) => isSameMcpServerCandidate(server, candidate)),
  }
}
