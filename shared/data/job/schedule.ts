import { z } from 'zod'

/** When a schedule runs. Times are milliseconds since 1970. */
export const TriggerSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('cron'),
    /** Cron expression: minute, hour, day of the month, month, day of the week. */
    expr: z.string(),
    /** Such as "Europe/Berlin"; absent: the computer's time zone. */
    timezone: z.string().optional(),
    /** The schedule ends after this many runs. */
    limit: z.int().positive().optional(),
  }),
  z.object({
    kind: z.literal('interval'),
    ms: z.number().positive(),
    /** Start of the first interval. */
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
 * Shown for a trigger that can't be read. No schedule may have this time, so it is never mistaken for a real one, and
 * it never fires.
 */
export const CORRUPT_TRIGGER: Trigger = { kind: 'once', at: 0 }

/** What happens at the next start with a run that was due while the program was closed. */
export const CatchUpPolicySchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('skip-missed') }),
  z.object({ kind: z.literal('after-startup'), minutes: z.number().nonnegative() }),
])
export type CatchUpPolicy = z.infer<typeof CatchUpPolicySchema>

/** A schedule, which creates a job of its type whenever the trigger fires. */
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
  /** Data of the service that owns the schedule. */
  metadata: Record<string, unknown>
  createdAt: string
  updatedAt: string
}
