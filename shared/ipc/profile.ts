import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** The user's avatar: an image of their own, already a small square WebP, an emoji, or the default. */
const avatarInputSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('image'), data: z.instanceof(Uint8Array) }),
  z.strictObject({ kind: z.literal('emoji'), emoji: z.string().min(1).max(64) }),
  z.strictObject({ kind: z.literal('default') }),
])
export type AvatarInput = z.infer<typeof avatarInputSchema>

export const profileRoutes = {
  'profile.set_avatar': defineRoute({ input: avatarInputSchema, output: nothing }),
}
