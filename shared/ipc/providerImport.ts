import { z } from 'zod'

import { defineRoute, nothing } from './define'

const request = z.strictObject({ requestId: z.string() })

/** A provider that a link wants to add, for the user to confirm. The API key itself stays in the main process. */
const ProviderImportSchema = z.object({
  providerId: z.string(),
  name: z.string(),
  isNew: z.boolean(),
  maskedKey: z.string(),
  /** Address to which requests will be sent, with the key. */
  address: z.string(),
  /** Whether the provider exists already, and its own keys would be sent to a new address. */
  movesKeys: z.boolean(),
  /** Address to which they are sent now, if there is one. */
  formerAddress: z.string().optional(),
})
export type ProviderImport = z.infer<typeof ProviderImportSchema>

export const providerImportRoutes = {
  /** Null when the link contained no valid provider, or was already handled. */
  'provider_import.get': defineRoute({ input: request, output: ProviderImportSchema.nullable() }),
  'provider_import.accept': defineRoute({ input: request, output: nothing }),
  'provider_import.decline': defineRoute({ input: request, output: nothing }),
}
