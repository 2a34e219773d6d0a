import { ServiceHostSchema } from '@shared/ipc/oauth'
import { z } from 'zod'

import { loggerService } from '../../../core/logger'
import { findServiceSetting } from '../../../core/serviceSettings'

const logger = loggerService.withContext('OAuthRuntimeService')

const text = z.string().min(1)
const client = z.object({
  clientId: text,
  /** Where the service sends people back to; it must be the one that was registered. */
  redirectUri: z.url({ protocol: /^http$/ }),
  scope: z.string().default('openid profile email offline_access'),
})

/**
 * Services let programs sign people in that their makers have registered there. Whoever ships the application gives its
 * registrations, as JSON, in the environment variable SIGN_IN_REGISTRATIONS; pages offer no sign-in without one.
 */
const RegistrationsSchema = z
  .object({
    'openai-codex': client.extend({
      authorizeUrl: z.url().default('https://auth.openai.com/oauth/authorize'),
      tokenUrl: z.url().default('https://auth.openai.com/oauth/token'),
      extraAuthParams: z.record(z.string(), z.string()).optional(),
    }),
    'grok-cli': client.extend({
      discoveryUrl: z.url().default('https://auth.x.ai/.well-known/openid-configuration'),
    }),
    copilot: z.object({
      clientId: text,
      deviceUrl: z.url().default('https://github.com/login/device/code'),
      tokenUrl: z.url().default('https://github.com/login/oauth/access_token'),
      scope: z.string().default('read:user'),
    }),
    zentriin: z.object({
      clientId: text,
      scope: z.string().default('openid profile email offline_access'),
      authorizePath: z.string().default('/oauth2/auth'),
      tokenPath: z.string().default('/oauth2/token'),
      hosts: z.array(ServiceHostSchema).min(1),
    }),
    silicon: z.object({ clientId: text }),
    aihubmix: z.object({
      clientId: text,
      affiliateCode: text.optional(),
      /** Opens the answers of its sign-in page: 16 to 32 letters. */
      answerKey: text,
    }),
    ppio: z.object({
      clientId: text,
      appSecret: text,
      tokenUrl: z.url(),
      referralCode: text.optional(),
    }),
    '302ai': z.object({ domain: text }),
    aionly: z.object({ inviteCode: text, partnerCode: text }),
    'radeon-cloud': z.object({ offers: z.url() }),
  })
  .partial()
export type Registrations = z.infer<typeof RegistrationsSchema>

export function readRegistrations(): Registrations {
  const setting = findServiceSetting('SIGN_IN_REGISTRATIONS')
  if (!setting) return {}
  try {
    return RegistrationsSchema.parse(JSON.parse(setting))
  } catch (error) {
    // The parser would quote the setting, which holds secrets.
    const places = error instanceof z.ZodError ? error.issues.map(({ path }) => path.join('.')) : ['no JSON']
    logger.error('SIGN_IN_REGISTRATIONS is not valid, so nobody can sign in', places)
    return {}
  }
}
