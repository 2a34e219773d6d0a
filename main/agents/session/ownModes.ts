import { application } from '../../core/application'
import { SessionState } from './SessionState'

/**
 * What an agent may do in one session alone, as after an accepted plan. It outlives the program; windows see it in the
 * shared cache, where they could also change it.
 */
interface OwnMode {
  sessionId: string
  agentId: string | undefined
  mode: string
  /** What the person had set for the agent everywhere. */
  setting: string | undefined
}

export const findOwnMode = (sessionId: string): OwnMode | undefined =>
  read().find((own) => own.sessionId === sessionId)

export function keepOwnMode(own: OwnMode): void {
  write([...read().filter(({ sessionId }) => sessionId !== own.sessionId), own])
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
