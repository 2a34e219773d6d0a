import { createDecipheriv } from 'node:crypto'

import { ACCOUNT_PAGES } from '@shared/data/provider'
import type { AccountPages, SignInAnswer } from '@shared/ipc/oauth'
import { VORELITH_PROTOCOL } from '@shared/ipc/protocol'
import { z } from 'zod'

import { PROGRAM_NAME } from '../../../core/program'
import { OAuthServiceError } from './errors'
import { askForTokens } from './PkceOAuthClient'
import { readRegistrations, type Registrations } from './registrations'

/** Services whose own web page signs people in and hands back an API key, and their other pages for accounts. */

const PPIO = 'https://ppio.com'
const AIONLY = 'https://maas.aiionly.com'
const PPIO_REDIRECT_URI = `${VORELITH_PROTOCOL}://`

export function getAccountPages(providerId: string, language: string): AccountPages | null {
  const createPages = Object.hasOwn(PAGES, providerId) ? PAGES[providerId] : undefined
  return createPages?.(readRegistrations(), language) ?? null
}

const PAGES: Record<string, (registrations: Registrations, language: string) => AccountPages> = {
  silicon: ({ silicon }) => {
    const { signIn, ...pages } = ACCOUNT_PAGES.silicon
    return { ...pages, signIn: silicon && withQuery(signIn, { client_id: silicon.clientId }) }
  },
  aihubmix: ({ aihubmix }, language) => {
    const { signIn, charge, bills } = ACCOUNT_PAGES.aihubmix
    const query = {
      client_id: aihubmix?.clientId,
      lang: language.split('-')[0],
      aff: aihubmix?.affiliateCode,
    }
    return {
      signIn: aihubmix && withQuery(signIn, query),
      charge: withQuery(charge, query),
      bills: withQuery(bills, query),
    }
  },
  ppio: ({ ppio }) => {
    const invited_by = ppio?.referralCode
    const openAccount = (redirect: string) =>
      withQuery(`${PPIO}/user/register`, { invited_by, utm_source: PROGRAM_NAME.toLowerCase(), redirect })
    return {
      signIn:
        ppio &&
        withQuery(`${PPIO}/oauth/authorize`, {
          invited_by,
          client_id: ppio.clientId,
          scope: 'api openid',
          response_type: 'code',
          redirect_uri: PPIO_REDIRECT_URI,
        }),
      charge: openAccount('/billing'),
      bills: openAccount('/billing/billing-details'),
    }
  },
  '302ai': ({ '302ai': registration }) => {
    const { signIn, charge } = ACCOUNT_PAGES['302ai']
    const query = { app: registration?.domain, name: PROGRAM_NAME }
    return { signIn: registration && withQuery(signIn, query), charge, bills: charge }
  },
  aionly: ({ aionly }) => ({
    signIn: aionly && withQuery(ACCOUNT_PAGES.aionly.signIn, aionly),
    charge: `${AIONLY}/recharge`,
    bills: `${AIONLY}/billManagement`,
  }),
  'radeon-cloud': ({ 'radeon-cloud': registration }) => ({ offers: registration?.offers }),
}

function withQuery(address: string, values: Readonly<Record<string, string | undefined>>): string {
  const given = Object.entries(values).flatMap(([name, value]) =>
    value === undefined ? [] : `${name}=${encodeURIComponent(value)}`,
  )
  return given.length ? `${address}?${given.join('&')}` : address
}

// ---- answers that are no keys yet -----------------------------------------------------------------------

export function readSignInAnswer(answer: SignInAnswer): Promise<string | null> | string | null {
  const { ppio, aihubmix } = readRegistrations()
  if (answer.providerId === 'ppio') return exchangePpioCode(answer.code, ppio)
  return decryptAihubmixKey(answer, aihubmix)
}

async function exchangePpioCode(code: string, ppio: Registrations['ppio']): Promise<string> {
  if (!ppio) throw new OAuthServiceError('The PPIO app secret is missing in SIGN_IN_REGISTRATIONS')
  const values = {
    grant_type: 'authorization_code',
    client_id: ppio.clientId,
    client_secret: ppio.appSecret,
    code,
    redirect_uri: PPIO_REDIRECT_URI,
  }
  return (await askForTokens(ppio.tokenUrl, values, 'Failed to exchange code for key')).access_token
}

const AihubmixKeysSchema = z.object({ api_keys: z.array(z.object({ value: z.string() })).default([]) })

function decryptAihubmixKey(
  { iv, encryptedData }: Extract<SignInAnswer, { providerId: 'aihubmix' }>,
  aihubmix: Registrations['aihubmix'],
): string | null {
  if (!aihubmix) throw new OAuthServiceError('AiHubMix is missing in SIGN_IN_REGISTRATIONS')
  const key = Buffer.from(aihubmix.answerKey)
  let text: string
  try {
    const cipher = createDecipheriv(`aes-${key.length * 8}-cbc`, key, Buffer.from(iv, 'hex'))
    text = cipher.update(encryptedData, 'hex', 'utf8') + cipher.final('utf8')
    return AihubmixKeysSchema.parse(JSON.parse(text)).api_keys[0]?.value ?? null
  } catch {
    // The parser would quote the keys.
    throw new OAuthServiceError('The answer of AiHubMix could not be read')
  }
}
