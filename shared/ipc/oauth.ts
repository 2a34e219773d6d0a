import { z } from 'zod'

import { defineRoute, nothing } from './define'

const provider = z.strictObject({ providerId: z.string().min(1) })
const AccountSchema = z.object({ accountId: z.string().nullable() })

/** One of the addresses between which people can choose; the first is the usual one. */
export const ServiceHostSchema = z.object({
  value: z.string().min(1),
  label: z.string().min(1),
  description: z.string().min(1),
})
export type ServiceHost = z.infer<typeof ServiceHostSchema>

const AccountPagesSchema = z.object({
  /** Absent when this build isn't registered with the service. */
  signIn: z.url().optional(),
  charge: z.url().optional(),
  bills: z.url().optional(),
  offers: z.url().optional(),
})
export type AccountPages = z.infer<typeof AccountPagesSchema>

/** What the sign-in page of a service hands back in place of a key. */
const SignInAnswerSchema = z.discriminatedUnion('providerId', [
  z.strictObject({ providerId: z.literal('ppio'), code: z.string().min(1) }),
  z.strictObject({ providerId: z.literal('aihubmix'), iv: z.string(), encryptedData: z.string() }),
])
export type SignInAnswer = z.infer<typeof SignInAnswerSchema>

export const oauthRoutes = {
  /** Signs in over the system's browser, which takes as long as the person does. Null when it was cancelled. */
  'oauth.sign_in': defineRoute({ input: provider, output: AccountSchema.nullable() }),
  'oauth.cancel_sign_in': defineRoute({ input: provider, output: nothing }),
  /** The page opens the address and waits for "oauth.deep_link_result" with the same state. */
  'oauth.start_deep_link_flow': defineRoute({
    input: provider,
    output: z.object({ authUrl: z.string(), state: z.string() }),
  }),
  'oauth.logout': defineRoute({ input: provider, output: nothing }),
  /** Null when this build isn't registered with the service: then nobody can sign in. */
  'oauth.get_registration': defineRoute({
    input: provider,
    output: z.object({ hosts: z.array(ServiceHostSchema) }).nullable(),
  }),
  /** Where people sign in, top up their account and see their bills. */
  'oauth.get_account_pages': defineRoute({
    input: provider.extend({ language: z.string() }),
    output: AccountPagesSchema.nullable(),
  }),
  /** The key behind what a sign-in page has answered; null when there is none. */
  'oauth.read_answer': defineRoute({ input: SignInAnswerSchema, output: z.string().nullable() }),
}

/** `apiKeys` are joined by commas, and stored already. */
export type OAuthDeepLinkResult = { state: string } & ({ apiKeys: string } | { error: string })

export interface OAuthEvents {
  'oauth.deep_link_result': OAuthDeepLinkResult
  /** The person has to type it on the page in their browser. */
  'oauth.user_code': { providerId: string; userCode: string }
}
