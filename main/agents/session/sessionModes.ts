import { application } from '../../core/application'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { agentChannelService } from '../../data/channel/AgentChannelService'
import { type ModeFacts, modeOf, type Sender } from '../settings/permissionModes'
import { SessionState } from './SessionState'
import type { TurnRequest } from './Turn'

/** What the agent may do in a turn of the session, as everything stands now. */
export function readMode(
  sessionId: string,
  facts: Sender & Pick<ModeFacts, 'background' | 'running'>,
): string {
  const { agentId } = agentSessionService.getById(sessionId)
  const setting = readModeSetting(agentId)
  // What one agent was allowed for its plan is nothing to the next, nor to itself once the person has decided anew.
  forgetOwnModes((own) => own.sessionId === sessionId && (own.agentId !== agentId || own.setting !== setting))
  const own = read().find((known) => known.sessionId === sessionId)?.mode
  return modeOf({ ...facts, setting, own })
}

/** What the person has set for the agent everywhere. */
export const readModeSetting = (agentId: string | null | undefined): string | undefined =>
  agentService.getAgent(agentId ?? '')?.configuration?.permission_mode

/** As it is now; a channel that was removed leaves its mode to what it has sent. */
export function readChannelMode(sessionId: string, headless: boolean, atFirst?: string): string | undefined {
  const channel = headless ? agentChannelService.findBySessionId(sessionId) : undefined
  return channel ? (channel.permissionMode ?? undefined) : atFirst
}

export const senderOf = ({ headless, options }: TurnRequest): Sender => ({
  isForOthers: headless,
  channel: options.channelMode,
})

// ---- what an agent came to in one session ---------------------------------------------------------------

/** It outlives the program; windows see it in the shared cache, where they could also change it. */
interface OwnMode {
  sessionId: string
  agentId: string | undefined
  mode: string
  /** What the person had set for the agent everywhere. */
  setting: string | undefined
}

/** The agent's program has changed its mode by itself: it begins to plan, or its plan was accepted. */
export function keepOwnMode(sessionId: string, agentId: string | undefined, changed: string): void {
  const setting = readModeSetting(agentId)
  const mode = modeOf({ setting, own: changed, isForOthers: false })
  const own = { sessionId, agentId, mode, setting }
  write([...read().filter((other) => other.sessionId !== sessionId), own])
  show(own)
}

/** There the agents may do again what the person has set for them everywhere. */
export function forgetOwnModes(isForgotten: (own: OwnMode) => boolean): void {
  const forgotten = read().filter(isForgotten)
  if (forgotten.length === 0) return
  write(read().filter((own) => !forgotten.includes(own)))
  for (const { sessionId } of forgotten) new SessionState(sessionId).remove('permission_mode')
}

/** At start. */
export const showOwnModes = (): void => read().forEach(show)

const show = ({ sessionId, mode }: OwnMode): void => new SessionState(sessionId).set('permission_mode', mode)

const read = (): OwnMode[] => application.get('CacheService').getPersist('agents.own_modes')

const write = (modes: OwnMode[]): void =>
  application.get('CacheService').setPersist('agents.own_modes', modes)
