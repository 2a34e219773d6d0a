import type { z } from 'zod'

const MAX_DAYS = 366
const DAY_MS = 24 * 60 * 60 * 1000

/** For schemas of requests over a time range, in milliseconds since 1970: `schema.superRefine(validateTimeRange)`. */
export function validateTimeRange(
  { from, to }: { from: number; to: number },
  context: z.RefinementCtx,
): void {
  const refuse = (message: string) => context.addIssue({ code: 'custom', path: ['to'], message })
  if (to < from) refuse('to must be greater than or equal to from')
  else if (to - from > MAX_DAYS * DAY_MS) refuse(`time range must not exceed ${MAX_DAYS} days`)
}
