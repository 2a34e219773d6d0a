import type { Agent } from '@shared/data/agent'

import { readHeartbeat } from './heartbeat'
import { application } from '../../core/application'
import type { Disposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { runInSession } from './runInSession'

const logger = loggerService.withContext('AgentHeartbeats')

const USUAL_MINUTES = 30
const MOST_MINUTES = 24 * 60

/** Now and again agents do what the heartbeat file of their folder says, where a person has switched this on. */
export class AgentHeartbeats implements Disposable {
  private readonly timers = new Map<string, { minutes: number; timer: Disposable }>()
  private readonly ending = new AbortController()

  constructor() {
    for (const agent of agentService.listAgents({}).agents) this.follow(agent)
  }

  follow({ id, configuration = {} }: Agent): void {
    const { heartbeat_enabled: isEnabled, heartbeat_interval: wanted } = configuration
    const minutes = Math.min(Math.max(wanted || USUAL_MINUTES, 1), MOST_MINUTES)
    if (isEnabled && this.timers.get(id)?.minutes === minutes) return
    this.forget(id)
    if (!isEnabled) return
    const trigger = { kind: 'interval' as const, ms: minutes * 60_000 }
    const timer = application
      .get('SchedulerService')
      .registerSchedule(heartbeatIdOf(id), trigger, () => this.beat(id))
    this.timers.set(id, { minutes, timer })
  }

  forget(agentId: string): void {
    this.timers.get(agentId)?.timer.dispose()
    this.timers.delete(agentId)
  }

  dispose(): void {
    this.ending.abort(new Error('The program ends'))
    for (const id of this.timers.keys()) this.forget(id)
  }

  private async beat(agentId: string): Promise<void> {
    try {
      const session = findLatestSession(agentId)
      const text = session && (await readHeartbeat(session.workspace.path))
      if (text) await runInSession(session, text, this.ending.signal, heartbeatIdOf(agentId))
    } catch (error) {
      logger.warn('Heartbeat failed', { agentId, error })
    }
  }
}

export const heartbeatIdOf = (agentId: string): string => `agent-heartbeat:${agentId}`

/** Those of chats belong to whoever writes there: what its owner tells the agent is nothing for them. */
const findLatestSession = (agentId: string) =>
  agentSessionService
    .listByCursor({ agentId })
    .items.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .find(({ id }) => !agentChannelService.findBySessionId(id))
