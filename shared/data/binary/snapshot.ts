import type { BinaryToolDefinition } from '../preference'

/** Where a runnable copy of a tool comes from: installed by us, shipped with us, or the person's own. */
export type BinaryAvailability =
  | { source: 'mise'; path: string; version?: string }
  | { source: 'bundled'; path: string; version: string }
  | { source: 'system'; path: string }
  | { source: 'none' }

/** The installation that we manage. "conflict": something else answers under the tool's name. */
export type BinaryApplication =
  | { status: 'applied'; version?: string }
  | { status: 'broken'; version?: string }
  | { status: 'absent' }
  | { status: 'conflict' }
  | { status: 'unknown'; reason: string }

/** What is being done with the tool, or failed last. */
export type BinaryOperation =
  | { status: 'installing'; targetVersion?: string }
  | { status: 'removing' }
  | { status: 'failed'; action: 'install' | 'remove'; error: string; targetVersion?: string }

export interface BinaryToolSnapshot {
  name: string
  /** Of a tool that the person has added. */
  definition?: BinaryToolDefinition
  availability: BinaryAvailability
  /** Absent for names that nobody has defined. */
  application?: BinaryApplication
  operation?: BinaryOperation
}

export type BinaryRemoval =
  | { status: 'removed' }
  | { status: 'cleanup_blocked'; reason: string; message: string; dependents?: string[] }

/** A tool that mise can install. */
export interface BinaryRegistryEntry {
  name: string
  tool: string
}
