import { getErrorMessage } from '@shared/utils/errorMessage'

import type { BaseService } from './BaseService'

/** When a service starts; a service may depend on those of its own phase, `WhenReady` also on `BeforeReady`. */
export const Phase = {
  /** While the runtime is still getting ready. */
  BeforeReady: 'beforeReady',
  /** In parallel with the other phases; nothing waits for it before the end of the start. */
  Background: 'background',
  /** When windows can open and every `BeforeReady` service is up. */
  WhenReady: 'whenReady',
} as const
export type Phase = (typeof Phase)[keyof typeof Phase]

export const LifecycleState = {
  Created: 'created',
  Initializing: 'initializing',
  Ready: 'ready',
  Pausing: 'pausing',
  Paused: 'paused',
  Resuming: 'resuming',
  Stopping: 'stopping',
  Stopped: 'stopped',
  Destroyed: 'destroyed',
} as const
export type LifecycleState = (typeof LifecycleState)[keyof typeof LifecycleState]

export const LifecycleEvents = {
  SERVICE_INITIALIZING: 'lifecycle:service:initializing',
  SERVICE_READY: 'lifecycle:service:ready',
  SERVICE_PAUSING: 'lifecycle:service:pausing',
  SERVICE_PAUSED: 'lifecycle:service:paused',
  SERVICE_RESUMING: 'lifecycle:service:resuming',
  SERVICE_RESUMED: 'lifecycle:service:resumed',
  SERVICE_STOPPING: 'lifecycle:service:stopping',
  SERVICE_STOPPED: 'lifecycle:service:stopped',
  SERVICE_DESTROYED: 'lifecycle:service:destroyed',
  SERVICE_ACTIVATED: 'lifecycle:service:activated',
  SERVICE_DEACTIVATED: 'lifecycle:service:deactivated',
  SERVICE_ERROR: 'lifecycle:service:error',
  ALL_SERVICES_READY: 'lifecycle:all-services-ready',
} as const

export interface LifecycleEventPayload {
  name: string
  state: LifecycleState
  error?: unknown
}

/**
 * What a failed start means. "fail-fast": the program can't start without the service. "graceful": it goes
 * on without it. "custom": the service deals with the failure itself.
 */
export type ErrorStrategy = 'fail-fast' | 'graceful' | 'custom'

/** Decides at registration whether a service exists at all. */
export type Condition = () => boolean

export interface ServiceMetadata {
  name: string
  phase: Phase
  dependencies: readonly string[]
  priority: number
  conditions: readonly Condition[]
  errorStrategy: ErrorStrategy
}

export type ServiceClass<T extends BaseService = BaseService> = new () => T

/** One service as the dependency resolver sees it. */
export interface GraphNode {
  name: string
  dependencies: readonly string[]
  phase: Phase
  priority?: number
}

/** Start error that the user can fix: a dialog shows it with a button, which calls `apply` and restarts the program. */
export class MendableStartError extends Error {
  override readonly name = 'MendableStartError'

  constructor(
    message: string,
    readonly remedy: { button: string; apply(): void },
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** Thrown when a service fails without which the program can't start. */
export class ServiceInitError extends Error {
  override readonly name = 'ServiceInitError'

  constructor(
    readonly serviceName: string,
    override readonly cause: unknown,
  ) {
    super(`Service '${serviceName}' failed to initialize: ${getErrorMessage(cause)}`)
  }
}
