/**
 * Auto-generated boot config schema
 *
 * Generated from classification.json and the manual list in the generator, which holds the keys that do not
 * fit the classification yet (such as those of configuration files).
 *
 * The schema is the single source of truth: the record type is derived from it, and the boot configuration
 * service checks the file and every value that is set against it. To change it, change the classification or
 * the manual list and run from the repository root:
 * node tools/data-classify/scripts/generate-boot-config.ts && npm run format
 * === AUTO-GENERATED CONTENT START ===
 */

// The browser waits for this file, and the whole of zod takes longer to load.
import * as z from 'zod/mini'

export const bootConfigSchema = z.object({
  /**
   * The runtime takes it only before it starts.
   */
  // manual/system/hardwareAcceleration
  'app.disable_hardware_acceleration': z.boolean(),

  /**
   * The data folder of each installation, by the normalised path of its executable.
   */
  // homeConfig/config.json/appDataPath
  'app.user_data_path': z.record(z.string(), z.string()),

  /**
   * A move of the data folder that waits for the next start, or that failed there.
   */
  // manual/temp/userDataRelocation
  'temp.user_data_relocation': z.nullable(
    z.discriminatedUnion('status', [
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
    ]),
  ),
})

export type BootConfigSchema = z.infer<typeof bootConfigSchema>

export const DefaultBootConfig: BootConfigSchema = {
  'app.disable_hardware_acceleration': false,
  'app.user_data_path': {},
  'temp.user_data_relocation': null,
}

// === AUTO-GENERATED CONTENT END ===
