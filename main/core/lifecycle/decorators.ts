import type { BaseService } from './BaseService'
import { type Condition, type ErrorStrategy, Phase, type ServiceClass, type ServiceMetadata } from './types'

const DEFAULT_PRIORITY = 100
const declarations = new WeakMap<object, Partial<ServiceMetadata>>()

type Declare = (target: abstract new () => BaseService) => void

function declare(part: Partial<ServiceMetadata>): Declare {
  return (target) => {
    declarations.set(target, { ...declarations.get(target), ...part })
  }
}

/** The name under which `application.get` finds the service; normally the class name. */
export const Injectable = (name: string): Declare => declare({ name })

/** The phase in which the service starts; default: `WhenReady`. */
export const ServicePhase = (phase: Phase): Declare => declare({ phase })

/** The services that must be up before this one starts. */
export const DependsOn = (dependencies: readonly string[]): Declare => declare({ dependencies })

/** Lower starts earlier among services that could start together; default: 100. */
export const Priority = (priority: number): Declare => declare({ priority })

/** Conditions under which the service exists; all of them must hold. */
export const Conditions = (conditions: readonly Condition[]): Declare => declare({ conditions })

/**
 * What a failed start of the service means. Default: "fail-fast" for `BeforeReady`, on which all others depend, else
 * "graceful".
 */
export const ErrorHandling = (errorStrategy: ErrorStrategy): Declare => declare({ errorStrategy })

export function readMetadata(service: ServiceClass): ServiceMetadata {
  const declared = declarations.get(service)
  if (!declared?.name) throw new Error(`Class ${service.name} needs @Injectable to be a service`)
  const phase = declared.phase ?? Phase.WhenReady
  return {
    name: declared.name,
    phase,
    dependencies: declared.dependencies ?? [],
    priority: declared.priority ?? DEFAULT_PRIORITY,
    conditions: declared.conditions ?? [],
    errorStrategy: declared.errorStrategy ?? (phase === Phase.BeforeReady ? 'fail-fast' : 'graceful'),
  }
}
