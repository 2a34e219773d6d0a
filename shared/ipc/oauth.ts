import { z } from 'zod'

import { defineRoute, nothing } from './define'

const provider = z.strictObject({ providerId: z.string().min(1) })
const AccountSchema = z.object({ accountId: z.string().nullable() })

/** An address of a service, where users can choose between several; the first is the default. */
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

/** Response of a sign-in page that does not return the API key itself. */
const SignInAnswerSchema = z.discriminatedUnion('providerId', [
  z.strictObject({ providerId: z.literal('ppio'), code: z.string().min(1) }),
  z.strictObject({ providerId: z.literal('aihubmix'), iv: z.string(), encryptedData: z.string() }),
])
export type SignInAnswer = z.infer<typeof SignInAnswerSchema>

export const oauthRoutes = {
  /** Signs in through the system's browser, and returns when the user has finished. Null when cancelled. */
  'oauth.sign_in': defineRoute({ input: provider, output: AccountSchema.nullable() }),
  'oauth.cancel_sign_in': defineRoute({ input: provider, output: nothing }),
  /**
   * Starts a sign-in that ends with a deep link. The page opens `authUrl` and waits for "oauth.deep_link_result" with
   * the same state.
   */
  'oauth.start_deep_link_flow': defineRoute({
    input: provider,
    output: z.object({ authUrl: z.string(), state: z.string() }),
  }),
  'oauth.logout': defineRoute({ input: provider, output: nothing }),
  /**
   * Addresses of the service to choose from. Null when this build isn't registered with it: then nobody can sign in.
   */
  'oauth.get_registration': defineRoute({
    input: provider,
    output: z.object({ hosts: z.array(ServiceHostSchema) }).nullable(),
  }),
  /** Pages where users sign in, top up their account and see their bills. */
  'oauth.get_account_pages': defineRoute({
    input: provider.extend({ language: z.string() }),
    output: AccountPagesSchema.nullable(),
  }),
  /** Gets the API key for the response of a sign-in page; null when there is none. */
  'oauth.read_answer': defineRoute({ input: SignInAnswerSchema, output: z.string().nullable() }),
}

/** `apiKeys` are separated by commas, and already stored. */
export type OAuthDeepLinkResult = { state: string } & ({ apiKeys: string } | { error: string })

export interface OAuthEvents {
  'oauth.deep_link_result': OAuthDeepLinkResult
  /** Code that the user has to enter on the page in their browser. */
  'oauth.user_code': { providerId: string; userCode: string }
}
