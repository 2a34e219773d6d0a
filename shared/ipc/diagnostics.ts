import { z } from 'zod'

import { defineRoute } from './define'

/** Period that a report for support covers. */
export const diagnosticsRangeSchema = z.enum(['hour', 'day', 'week', 'month'])
export type DiagnosticsRange = z.infer<typeof diagnosticsRangeSchema>

export const diagnosticsErrorCodes = { DESTINATION_INSIDE_SOURCE: 'DESTINATION_INSIDE_SOURCE' } as const

const sourcesSchema = z.object({ files: z.number(), bytes: z.number() })

export const diagnosticsRoutes = {
  /** Amount of logs and traces in the period, before anything is written. */
  'diagnostics.bundle.inspect': defineRoute({
    input: z.object({ range: diagnosticsRangeSchema }),
    output: z.object({ logs: sourcesSchema, traces: sourcesSchema }),
  }),
  /** Asks where to save the report, and writes it there. */
  'diagnostics.bundle.export': defineRoute({
    input: z.object({
      includeLogs: z.boolean(),
      includeTraces: z.boolean(),
      range: diagnosticsRangeSchema,
    }),
    output: z.discriminatedUnion('status', [
      z.object({ status: z.literal('canceled') }),
      z.object({ status: z.literal('busy') }),
      /** The user tells the id to support. */
      z.object({ status: z.literal('saved'), bundleId: z.string(), fileName: z.string() }),
    ]),
  }),
}
