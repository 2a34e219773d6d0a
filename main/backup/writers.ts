import { application, type ServiceName, type Services } from '../core/application'
import type { Disposable } from '../core/lifecycle'

/**
 * Who works with the data by itself has a line in one of these lists, and a class with these members is all it takes.
 */

/** Begins work that writes. A restore holds it back and waits for what is under way. */
interface Writer {
  pause(reason?: string): Disposable
  drainInFlight(options: { timeoutMs: number }): Promise<{ stragglerIds: string[] }>
}
export const WRITERS: readonly NameOf<Writer>[] = [
  'AiStreamManager',
  'AgentSessionRuntimeService',
  'JobManager',
]

/** Has databases of its own open. Only their connections can copy them while they are being written. */
interface DatabaseOwner {
  /** False: it is none of those that are open. */
  copyDatabase(file: string, target: string): Promise<boolean>
}
export const DATABASE_OWNERS: readonly NameOf<DatabaseOwner>[] = ['KnowledgeVectorStoreService']

type NameOf<Member> = { [Name in ServiceName]: Services[Name] extends Member ? Name : never }[ServiceName]

/** Those of them that run. */
export const findServices = <Name extends ServiceName>(names: readonly Name[]): Services[Name][] =>
  names.flatMap((name) => application.getReady(name) ?? [])
