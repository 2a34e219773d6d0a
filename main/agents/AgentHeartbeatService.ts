import type { Agent, AgentSession } from '@shared/data/agent'
import { serializeError } from '@shared/ai/serializedError'

import { readHeartbeat } from '../ai/observability/heartbeat'
import { nullStreamListener } from '../ai/stream/StreamListener'
import { application } from '../core/application'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { agentService } from '../data/agent/AgentService'
import { agentSessionService } from '../data/agent/AgentSessionService'

const logger = loggerService.withContext('AgentHeartbeatService')

const USUAL_MINUTES = 30
const MOST_MINUTES = 24 * 60

/**
 * Agents whose owners want it look now and again into the file HEARTBEAT.md of their folder, and do what it says, in the
 * session in which they were last at work.
 */
@Injectable('AgentHeartbeatService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['SchedulerService', 'AgentSessionRuntimeService'])
export class AgentHeartbeatService extends BaseService {
  /** Minutes, by agent. */
  private readonly intervals = new Map<string, number>()

  protected override onAllReady(): void {
    for (const agent of agentService.listAgents().agents) this.follow(agent)
    this.registerDisposable(agentService.onAgentCreated(({ agent }) => this.follow(agent)))
    this.registerDisposable(agentService.onAgentUpdated(({ agent }) => this.follow(agent)))
    this.registerDisposable(agentService.onAgentDeleted(({ agentId }) => this.unfollow(agentId)))
  }

  protected override onStop(): void {
    for (const agentId of this.intervals.keys()) this.unfollow(agentId)
  }

  private follow({ id, configuration = {} }: Agent): void {
    const { heartbeat_enabled: isWanted, heartbeat_interval: wanted = USUAL_MINUTES } = configuration
    if (isWanted !== true) return this.unfollow(id)
    const minutes = Math.min(Math.max(1, wanted), MOST_MINUTES)
    // An agent changes often, and its time must not begin anew with each change.
    if (this.intervals.get(id) === minutes) return
    this.intervals.set(id, minutes)
    application
      .get('SchedulerService')
      .registerSchedule(scheduleOf(id), { kind: 'interval', ms: minutes * 60_000 }, () => beat(id))
  }

  private unfollow(agentId: string): void {
    this.intervals.delete(agentId)
    application.get('SchedulerService').unregister(scheduleOf(agentId))
  }
}

const scheduleOf = (agentId: string): string => `agent.heartbeat:${agentId}`

async function beat(agentId: string): Promise<void> {
  const session = findLatestSession(agentId)
  const text = session && (await readHeartbeat(session.workspace.path))
  if (!text) return
  try {
    await application.get('AgentSessionRuntimeService').startAgentSessionRun({
      sessionId: session.id,
      userParts: [{ type: 'text', text }],
      listeners: [nullStreamListener],
      headless: true,
      requireIdle: { expectedAgentId: agentId },
    })
  } catch (error) {
    logger.warn('The heartbeat of an agent has failed', { agentId }, serializeError(error))
  }
}

const findLatestSession = (agentId: string): AgentSession | undefined =>
  agentSessionService
    .listByCursor({ agentId, limit: 200 })
    .items.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))[0]
