import type { SharedCacheSchema } from '@shared/data/cache'

import { application } from '../../core/application'

type Key = Extract<keyof SharedCacheSchema, `agent.session.${string}`>
type StateName = Key extends `agent.session.${infer Name}.${string}` ? Name : never
type StateOf<Name extends StateName> = SharedCacheSchema[`agent.session.${Name}.${string}`]

/** What windows see of a session beside its messages, in the shared cache. */
export class SessionState {
  constructor(private readonly sessionId: string) {}

  set<Name extends StateName>(name: Name, value: StateOf<Name>): void {
    application.get('CacheService').setShared(this.keyOf(name), value as never)
  }

  get<Name extends StateName>(name: Name): StateOf<Name> | undefined {
    return application.get('CacheService').getShared(this.keyOf(name)) as StateOf<Name> | undefined
  }

  remove(...names: StateName[]): void {
    for (const name of names) application.get('CacheService').deleteShared(this.keyOf(name))
  }

  private readonly keyOf = <Name extends StateName>(name: Name) =>
    `agent.session.${name}.${this.sessionId}` as `agent.session.${Name}.${string}`
}
