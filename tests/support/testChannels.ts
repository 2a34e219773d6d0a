import { onTestFinished, vi } from 'vitest'

import type { ChannelType } from '@shared/data/channel'

import { timing } from '@main/channels/timing'
import { agentSessionService } from '@main/data/agent/AgentSessionService'
import { agentWorkspaceService } from '@main/data/agent/AgentWorkspaceService'
import { agentChannelService } from '@main/data/channel/AgentChannelService'

import type { ModelServerOptions } from '../modelServer'
import { PATIENCE_MS } from './patienceMs'
import { testAgents } from './testAgents'

/**
 * Agents with chat platforms, on a fresh profile. Point the platform's host at its stand-in of `tests/chatPlatforms` first:
 *
 *     const telegram = await playPlatform(startTelegram, 'TELEGRAM_API_URL')
 *     const { openChannel } = await testChannels()
 *     await openChannel('telegram', { bot_token: telegram.token, allowed_chat_ids: ['42'] })
 */
export async function testChannels(options?: ModelServerOptions) {
  const usual = { ...timing }
  Object.assign(timing, {
    batchMs: 50,
    reconnectMs: [5],
    busyMs: 20,
    gatherMs: 5,
    typingMs: 50,
    greetAgainMs: 5,
    betweenPiecesMs: 1,
  })
  onTestFinished(() => void Object.assign(timing, usual))
  const agents = await testAgents(options)
  const { app, agentId, workspace } = agents
  const manager = app.get('ChannelManager')

  return {
    ...agents,
    manager,
    until: (look: () => void) => vi.waitFor(look, { timeout: PATIENCE_MS }),
    sessions: () => agentSessionService.listByCursor({ agentId }).items,
    /** What the agent was told. */
    asked: () => agents.server.requests.map(({ body }) => JSON.stringify(body)).join('\n'),
    /** Resolves when it is connected. */
    async openChannel(type: ChannelType, config: Record<string, unknown>) {
      const { id: workspaceId } = agentWorkspaceService.findOrCreateByPath(workspace)
      const place = { type: 'user' as const, workspaceId }
      const channel = agentChannelService.createChannel({
        type,
        name: type,
        agentId,
        config,
        workspace: place,
      })
      await vi.waitFor(() => {
        if (!manager.getAdapter(channel.id)?.connected) throw new Error('The channel is not connected')
      })
      return channel
    },
  }
}

/** Starts a stand-in and leads the program there for the length of a test. */
export async function playPlatform<Platform extends { url: string; stop(): Promise<void> }>(
  start: () => Promise<Platform>,
  ...hosts: string[]
): Promise<Platform> {
  const platform = await start()
  for (const host of hosts) vi.stubEnv(host, platform.url)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await platform.stop()
  })
  return platform
}
