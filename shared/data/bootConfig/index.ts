import type { BootConfigSchema } from './bootConfigSchemas'

export { bootConfigSchema, DefaultBootConfig, type BootConfigSchema } from './bootConfigSchemas'

/** The settings that must be readable before the database opens. */
export type BootConfigKey = keyof BootConfigSchema
