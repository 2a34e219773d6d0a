import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** A logo: the user's own image, already a small square WebP; one from the catalogue; or the default. */
const logoImageInputSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('image'), data: z.instanceof(Uint8Array) }),
  z.strictObject({ kind: z.literal('key'), key: z.string().min(1) }),
  z.strictObject({ kind: z.literal('default') }),
])
export type LogoImageInput = z.infer<typeof logoImageInputSchema>

export const logoRoutes = {
  'mini_app.set_logo': defineRoute({
    input: z.strictObject({ appId: z.string().min(1), image: logoImageInputSchema }),
    output: nothing,
  }),
  'provider.set_logo': defineRoute({
    input: z.strictObject({ providerId: z.string().min(1), image: logoImageInputSchema }),
    output: nothing,
  }),
}
