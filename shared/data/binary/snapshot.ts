import type { BinaryToolDefinition } from '../preference'

/**
 * Where the runnable copy of a tool comes from: installed by the application, shipped with it, or found on the system.
 */
export type BinaryAvailability =
  | { source: 'mise'; path: string; version?: string }
  | { source: 'bundled'; path: string; version: string }
  | { source: 'system'; path: string }
  | { source: 'none' }

/** State of the installation that the application manages. "conflict": another program has the tool's name. */
export type BinaryApplication =
  | { status: 'applied'; version?: string }
  | { status: 'broken'; version?: string }
  | { status: 'absent' }
  | { status: 'conflict' }
  | { status: 'unknown'; reason: string }

/** The operation under way for a tool, or the one that failed last. */
export type BinaryOperation =
  | { status: 'installing'; targetVersion?: string }
  | { status: 'removing' }
  | { status: 'failed'; action: 'install' | 'remove'; error: string; targetVersion?: string }

export interface BinaryToolSnapshot {
  name: string
  /** Set for tools that the user has added. */
  definition?: BinaryToolDefinition
  availability: BinaryAvailability
  /** Absent for tools without a definition. */
  application?: BinaryApplication
  operation?: BinaryOperation
}

export type BinaryRemoval =
  | { status: 'removed' }
  | { status: 'cleanup_blocked'; reason: string; message: string; dependents?: string[] }

/** A tool in mise's registry, which can be installed. */
export interface BinaryRegistryEntry {
  name: string
  tool: string
}
