import { randomBytes } from 'node:crypto'

import { auth, UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import type { FetchLike, Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { OAuthClientInformationMixed } from '@modelcontextprotocol/sdk/shared/auth.js'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { rememberSecrets } from '@shared/utils/secretValues'

import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { PROGRAM_NAME, PROGRAM_VERSION } from '../../core/program'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { openWebsite } from '../../services/desktop/openOutside'
import { callbackServer } from './CallbackServer'
import { openQuestions, StoredSignIn } from './StoredSignIn'

const logger = loggerService.withContext('Mcp:OAuth')

/** The person may have to find a password first. */
const PERSON_TIMEOUT_MS = 300_000
const SERVICE_TIMEOUT_MS = 60_000

type AuthTransport = Transport & { finishAuth?(code: string): Promise<void> }

/** Signs in over the system's browser. Afterwards the tokens are stored, and a new connection finds them. */
export async function signIn(
  baseUrl: string,
  createTransport: (provider: StoredSignIn) => AuthTransport,
  fetchFn: FetchLike,
  signal: AbortSignal,
): Promise<void> {
  logger.info('Starting OAuth flow')
  openQuestions.delete(baseUrl)
  const state = randomBytes(16).toString('hex')
  const inTime = (milliseconds: number) => AbortSignal.any([signal, AbortSignal.timeout(milliseconds)])
  let transport: AuthTransport | undefined
  try {
    // Before the page opens, since a person who is signed in there comes back at once.
    const redirectUrl = await callbackServer.open(state)
    const provider = new SignInOfPerson(baseUrl, redirectUrl, state)
    transport = createTransport(provider)
    const client = new Client({ name: PROGRAM_NAME, version: PROGRAM_VERSION })
    const service = inTime(SERVICE_TIMEOUT_MS)
    try {
      await raceWithAbort(client.connect(transport, { signal: service }), service)
      // Nobody was asked: the tokens could be renewed after all, or the server only wants to know who uses its tools.
      const outcome = await raceWithAbort(auth(provider, { serverUrl: baseUrl, fetchFn }), service)
      if (outcome === 'AUTHORIZED') return
    } catch (error) {
      if (!(error instanceof UnauthorizedError)) throw error
    }
    const code = await callbackServer.waitForAuthCode(state, inTime(PERSON_TIMEOUT_MS))
    // Services repeat what they refuse.
    rememberSecrets(code)
    logger.debug('Received auth code')
    await raceWithAbort(transport.finishAuth!(code), inTime(SERVICE_TIMEOUT_MS))
    logger.info('OAuth flow completed')
  } catch (error) {
    logger.error('OAuth authentication failed', error)
    // Where nobody can sign in at all, there is no page that takes programs either.
    if (/dynamic client registration|^HTTP 40[45]: /i.test(getErrorMessage(error)))
      throw new Error(t('mcp.error.unknown_program'), { cause: error })
    throw new Error(`OAuth authentication failed: ${getErrorMessage(error)}`, { cause: error })
  } finally {
    callbackServer.forget(state)
    await transport?.close()
  }
}

/** Asks the person in the browser. */
class SignInOfPerson extends StoredSignIn {
  private verifier = ''

  constructor(
    baseUrl: string,
    redirectUrl: string,
    private readonly ownState: string,
  ) {
    super(baseUrl, redirectUrl)
  }

  override state(): string {
    return this.ownState
  }

  override async clientInformation(): Promise<OAuthClientInformationMixed | undefined> {
    const { clientInfo } = await this.storage.read()
    // The service sends people back only to an address that it was told beforehand.
    const known = clientInfo && 'redirect_uris' in clientInfo ? clientInfo.redirect_uris : []
    return known.includes(this.redirectUrl) ? clientInfo : undefined
  }

  override redirectToAuthorization(page: URL): Promise<void> {
    return openWebsite(page.href)
  }

  override saveCodeVerifier(codeVerifier: string): void {
    rememberSecrets(codeVerifier)
    this.verifier = codeVerifier
  }

  override codeVerifier(): string {
    return this.verifier
  }
}
