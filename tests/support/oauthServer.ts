import { createHash, randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import { closeServer } from './closeServer'

/**
 * Stands in for a service that signs people in: it agrees to every request at once, as a browser sees it, and checks
 * what it gets as OAuth 2.0 with PKCE demands.
 */
export async function startOAuthServer() {
  const codes = new Map<string, string>()
  const server = {
    url: '',
    /** Seconds that a token lives. */
    lifetime: 3600 as number | undefined,
    /** What the token endpoint answers instead of tokens. */
    refusal: undefined as { status: number; body: string } | undefined,
    /** Every grant asked for, with its values. */
    grants: [] as Record<string, string>[],
    /** Whom the requests came from that the service itself got. */
    authorizations: [] as (string | undefined)[],
    accessToken: '',
    apiKeys: ['gateway-key-1', '', 'gateway-key-2'],
    stop: () => closeServer(http),
    [Symbol.asyncDispose]: () => server.stop(),
  }
  let refreshToken = ''

  const http = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, server.url)
    const json = (status: number, body: unknown) =>
      response
        .writeHead(status, { 'content-type': 'application/json' })
        .end(typeof body === 'string' ? body : JSON.stringify(body))

    if (pathname === '/authorize') {
      const code = randomUUID()
      codes.set(code, searchParams.get('code_challenge')!)
      const back = new URL(searchParams.get('redirect_uri')!)
      back.searchParams.set('code', code)
      back.searchParams.set('state', searchParams.get('state')!)
      return void response.writeHead(302, { location: back.href }).end()
    }
    if (pathname === '/discovery')
      return json(200, {
        authorization_endpoint: `${server.url}/authorize`,
        token_endpoint: `${server.url}/token`,
      })
    if (pathname === '/device')
      return json(200, {
        device_code: 'device-code',
        user_code: 'ABCD-1234',
        verification_uri: `${server.url}/enter`,
        interval: 0.01,
      })
    if (pathname === '/enter') {
      codes.set('device-code', '')
      return void response.end('Thank you')
    }
    if (pathname === '/token') return void giveTokens(request).then(({ status, body }) => json(status, body))
    server.authorizations.push(request.headers.authorization)
    if (request.headers.authorization !== `Bearer ${server.accessToken}`) return json(401, {})
    return json(200, server.apiKeys)
  })

  async function giveTokens(request: IncomingMessage): Promise<{ status: number; body: unknown }> {
    const values = Object.fromEntries(new URLSearchParams(Buffer.concat(await request.toArray()).toString()))
    server.grants.push(values)
    if (server.refusal) return server.refusal
    const { device_code } = values
    if (device_code && !codes.has(device_code))
      return { status: 200, body: { error: 'authorization_pending' } }
    const isRefresh = values['grant_type'] === 'refresh_token'
    const challenge = createHash('sha256')
      .update(values['code_verifier'] ?? '')
      .digest('base64url')
    const isGood = isRefresh
      ? values['refresh_token'] === refreshToken
      : device_code !== undefined || codes.get(values['code'] ?? '') === challenge
    if (!isGood) return { status: 400, body: { error: 'invalid_grant' } }
    codes.delete(values['code'] ?? '')
    server.accessToken = `access-${randomUUID()}`
    refreshToken = `refresh-${randomUUID()}`
    const tokens = { access_token: server.accessToken, refresh_token: refreshToken, token_type: 'Bearer' }
    return { status: 200, body: { ...tokens, expires_in: server.lifetime } }
  }

  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  server.url = `http://127.0.0.1:${(http.address() as { port: number }).port}`
  return server
}
export type OAuthServer = Awaited<ReturnType<typeof startOAuthServer>>
