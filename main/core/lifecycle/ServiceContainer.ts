import type { BaseService } from './BaseService'
import { readMetadata } from './decorators'
import type { GraphNode, Phase, ServiceClass, ServiceMetadata } from './types'

interface Registration {
  service: ServiceClass
  metadata: ServiceMetadata
  instance?: BaseService
  isBeingCreated?: boolean
}

/** Container of all services. It creates the single instance of each class when it is first requested. */
export class ServiceContainer {
  private static container: ServiceContainer | undefined

  static getInstance(): ServiceContainer {
    return (ServiceContainer.container ??= new ServiceContainer())
  }

  /** Removes all registrations, for tests. */
  static reset(): void {
    ServiceContainer.container = undefined
  }

  private readonly registrations = new Map<string, Registration>()
  private readonly excluded = new Map<string, Phase>()

  register(service: ServiceClass): void {
    const metadata = readMetadata(service)
    if (this.registrations.has(metadata.name) || this.excluded.has(metadata.name)) {
      throw new Error(`Service '${metadata.name}' is registered twice`)
    }
    if (metadata.conditions.every((holds) => holds())) {
      this.registrations.set(metadata.name, { service, metadata })
    } else {
      this.excluded.set(metadata.name, metadata.phase)
    }
  }

  get(name: string): BaseService {
    const instance = this.getOptional(name)
    if (instance) return instance
    const why = this.excluded.has(name) ? 'does not exist on this system' : 'is not registered'
    throw new Error(`Service '${name}' ${why}`)
  }

  getOptional(name: string): BaseService | undefined {
    const registration = this.registrations.get(name)
    return registration && (registration.instance ?? this.create(registration))
  }

  /** Returns the instance of a service if there is one, but never creates it. */
  getInstance(name: string): BaseService | undefined {
    return this.registrations.get(name)?.instance
  }

  getMetadata(name: string): ServiceMetadata | undefined {
    return this.registrations.get(name)?.metadata
  }

  buildDependencyGraph(phase?: Phase): GraphNode[] {
    return [...this.registrations.values()]
      .map(({ metadata }) => metadata)
      .filter((metadata) => phase === undefined || metadata.phase === phase)
      .map(({ name, dependencies, phase: own, priority }) => ({ name, dependencies, phase: own, priority }))
  }

  updatePhase(name: string, phase: Phase): void {
    const registration = this.registrations.get(name)
    if (registration) registration.metadata = { ...registration.metadata, phase }
  }

  getRegistrationSummary(): { total: number; excluded: number } {
    return { total: this.registrations.size, excluded: this.excluded.size }
  }

  getExcludedByPhase(): Map<Phase, string[]> {
    const byPhase = new Map<Phase, string[]>()
    for (const [name, phase] of this.excluded) byPhase.set(phase, [...(byPhase.get(phase) ?? []), name])
    return byPhase
  }

  private create(registration: Registration): BaseService {
    if (registration.isBeingCreated) {
      throw new Error(
        `Service '${registration.metadata.name}' and one it fetches in its fields need each other: fetch one of them where it is used`,
      )
    }
    registration.isBeingCreated = true
    try {
      return (registration.instance = new registration.service())
    } finally {
      registration.isBeingCreated = false
    }
  }
}
