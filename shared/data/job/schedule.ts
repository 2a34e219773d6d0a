import { z } from 'zod'

/** Times are milliseconds since the epoch. */
export const TriggerSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('cron'),
    /** Minute, hour, day of the month, month, day of the week. */
    expr: z.string(),
    /** Such as "Europe/Berlin"; absent: the computer's own. */
    timezone: z.string().optional(),
    /** Ends after so many fires. */
    limit: z.int().positive().optional(),
  }),
  z.object({
    kind: z.literal('interval'),
    ms: z.number().positive(),
    /** When the first interval begins. */
    anchor: z.number().optional(),
  }),
  z.object({ kind: z.literal('once'), at: z.number().positive() }),
])
export type Trigger = z.infer<typeof TriggerSchema>

export function triggersEqual(a: Trigger, b: Trigger): boolean {
  switch (a.kind) {
    case 'cron':
      return a.kind === b.kind && a.expr === b.expr && a.timezone === b.timezone && a.limit === b.limit
    case 'interval':
      return a.kind === b.kind && a.ms === b.ms && a.anchor === b.anchor
    case 'once':
      return a.kind === b.kind && a.at === b.at
  }
}

/**
 * What is shown for a trigger that can't be read. No schedule may have this time, so it is never mistaken for a
 * real one, and it never fires.
 */
export const CORRUPT_TRIGGER: Trigger = { kind: 'once', at: 0 }

/** What the next start does about a run that was due while the program was not running. */
export const CatchUpPolicySchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('skip-missed') }),
  z.object({ kind: z.literal('after-startup'), minutes: z.number().nonnegative() }),
])
export type CatchUpPolicy = z.infer<typeof CatchUpPolicySchema>

/** Creates jobs of one type whenever its trigger fires. */
export interface JobScheduleSnapshot {
  id: string
  type: string
  /** Null for the one unnamed schedule of a type. */
  name: string | null
  trigger: Trigger
  jobInputTemplate: unknown
  enabled: boolean
  nextRun: string | null
  lastRun: string | null
  catchUpPolicy: CatchUpPolicy
  /** The owner's own data. */
  metadata: Record<string, unknown>
  createdAt: string
  updatedAt: string
}
