import { z } from 'zod'

import { defineRoute, nothing } from './define'

const request = z.strictObject({ requestId: z.string() })

/** What a link wants to add, for the question whether it may. The key itself stays in the main process. */
const ProviderImportSchema = z.object({
  providerId: z.string(),
  name: z.string(),
  isNew: z.boolean(),
  maskedKey: z.string(),
  /** Where requests will go, with the key. */
  address: z.string(),
  /** The provider is there, and its own keys would go to a place that it doesn't know. */
  movesKeys: z.boolean(),
  /** Where they go now, if they go to an address. */
  formerAddress: z.string().optional(),
})
export type ProviderImport = z.infer<typeof ProviderImportSchema>

export const providerImportRoutes = {
  /** Null when the link held no valid provider, or has been dealt with. */
  'provider_import.get': defineRoute({ input: request, output: ProviderImportSchema.nullable() }),
  'provider_import.accept': defineRoute({ input: request, output: nothing }),
  'provider_import.decline': defineRoute({ input: request, output: nothing }),
}
