/**
 * Auto-generated boot config schema
 * === AUTO-GENERATED CONTENT START ===
 */

import * as z from 'zod'

export const bootConfigSchema = z.object({
  // electronStore/-/disableHardwareAcceleration
  'app.disable_hardware_acceleration': z.boolean(),

  'app.user_data_path': z.record(z.string(), z.string()),

  'temp.user_data_relocation': z
    .discriminatedUnion('status', [
      z.object({
        status: z.literal('pending'),
        taskId: z.uuid(),
        from: z.string(),
        to: z.string(),
        copy: z.boolean(),
      }),
      z.object({
        status: z.literal('failed'),
        taskId: z.uuid(),
        from: z.string(),
        to: z.string(),
        copy: z.boolean(),
        error: z.string(),
        failedAt: z.string(),
      }),
    ])
    .nullable(),
})

export type BootConfigSchema = z.infer<typeof bootConfigSchema>

export const DefaultBootConfig: BootConfigSchema = {
  'app.disable_hardware_acceleration': false,
  'app.user_data_path': {},
  'temp.user_data_relocation': null,
}

// === AUTO-GENERATED CONTENT END ===
