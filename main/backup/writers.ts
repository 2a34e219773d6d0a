import { application, type ServiceName, type Services } from '../core/application'
import type { Disposable } from '../core/lifecycle'

/** A service that begins work by itself. A restore holds it back and waits for what is under way. */
interface Writer {
  pause(reason?: string): Disposable
  drainInFlight(options: { timeoutMs: number }): Promise<{ stragglerIds: string[] }>
}
/** Each has a line here; a class with these members is all it takes. */
export const WRITERS: readonly NameOf<Writer>[] = [
  'AiStreamManager',
  'AgentSessionRuntimeService',
  'JobManager',
  'ChannelManager',
]

type NameOf<Member> = { [Name in ServiceName]: Services[Name] extends Member ? Name : never }[ServiceName]

/** Those of them that run. */
export const findServices = <Name extends ServiceName>(names: readonly Name[]): Services[Name][] =>
  names.flatMap((name) => application.getReady(name) ?? [])
