import { randomUUID } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { z } from 'zod'

import { createToolServer, defineTool } from '../../ai/tools/toolServer'

interface RemoteServer extends AsyncDisposable {
  origin: string
  /** "user:password", without which nothing is answered. */
  login?: string
  /** Others than those that its maker has entered can't sign in. */
  knowsItsPrograms?: boolean
  /** Where people sign in, if not here. */
  signInAt?: string
  /** What people have done at the sign-in page, and tokens that were renewed. */
  signIns: number
  renewals: number
  /** Whoever asks for tokens only hears again what was sent, all of which is here. */
  refused?: string[]
  endTokens(): void
  /** Not all servers say it with the status that is meant for it. */
  forgetSessions(status?: 404 | 400): void
}

/**
 * An MCP server on this computer, for tests: at "/mcp", at "/sse", and at "/private/mcp" for those who sign in. At
 * "/half-private/mcp" it greets everybody, and wants to know only who uses its tools.
 */
export async function startRemoteServer(): Promise<RemoteServer> {
  const sessions = new Map<string, StreamableHTTPServerTransport>()
  const streams = new Map<string, SSEServerTransport>()
  const tokens = new Set<string>()
  let lostStatus = 404
  const echo = defineTool({
    name: 'echo',
    description: 'Says it again',
    input: z.object({ text: z.string() }),
    call: (input) => input.text,
  })
  const crash = defineTool({
    name: 'crash',
    description: 'Starts the server anew, once it has taken the call',
    input: z.object({}),
    call: () =>
      new Promise<string>(() => {
        setTimeout(() => {
          sessions.clear()
          server.closeAllConnections()
        }, 100)
      }),
  })
  const create = () => createToolServer('remote', [echo, crash])

  const server = createServer(async (request, response) => {
    const url = new URL(request.url!, state.origin)
    const json = (status: number, body: unknown, headers = {}) =>
      response.writeHead(status, { 'Content-Type': 'application/json', ...headers }).end(JSON.stringify(body))
    const issue = () => {
      const access_token = randomUUID()
      tokens.add(access_token)
      json(200, { access_token, token_type: 'bearer', expires_in: 3600, refresh_token: 'renew' })
    }
    const { login, signInAt = state.origin, refused } = state
    if (login && request.headers.authorization !== `Basic ${btoa(login)}`) return json(401, {})
    const [, ownPath] = /^\/\.well-known\/oauth-protected-resource(.*)/.exec(url.pathname) ?? []
    if (ownPath !== undefined)
      return json(200, {
        resource: state.origin + (ownPath || '/private/mcp'),
        authorization_servers: [signInAt],
      })
    if (url.pathname.startsWith('/.well-known/'))
      return json(200, {
        issuer: state.origin,
        authorization_endpoint: `${state.origin}/authorize`,
        token_endpoint: `${state.origin}/token`,
        ...(!state.knowsItsPrograms && { registration_endpoint: `${state.origin}/register` }),
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
        token_endpoint_auth_methods_supported: ['none'],
      })
    if (url.pathname === '/register')
      return json(201, { client_id: 'me', ...JSON.parse(await text(request)) })
    if (url.pathname === '/authorize') {
      state.signIns += 1
      const back = new URL(url.searchParams.get('redirect_uri')!)
      back.searchParams.set('code', randomUUID())
      back.searchParams.set('state', url.searchParams.get('state')!)
      return response.writeHead(302, { Location: back.href }).end()
    }
    if (url.pathname === '/token') {
      const form = new URLSearchParams(await text(request))
      if (refused) {
        refused.push(...form.values(), ...Object.values(request.headers).flatMap((value) => value ?? []))
        return response.writeHead(500).end(`No: ${form} ${JSON.stringify(request.headers)}`)
      }
      if (form.get('grant_type') === 'refresh_token') state.renewals += 1
      return issue()
    }
    if (url.pathname === '/sse') {
      if (request.method !== 'GET') return json(405, {})
      const stream = new SSEServerTransport('/messages', response)
      streams.set(stream.sessionId, stream)
      await create().connect(stream)
      return refuseStrangers(stream)
    }
    if (url.pathname === '/messages')
      return streams.get(url.searchParams.get('sessionId')!)!.handlePostMessage(request, response)
    const body =
      request.method === 'POST' ? (JSON.parse(await text(request)) as { method: string }) : undefined
    const isPrivate =
      url.pathname === '/private/mcp' ||
      (url.pathname === '/half-private/mcp' && body?.method.startsWith('tools/'))
    if (isPrivate && !tokens.has(tokenOf(request))) {
      const metadata = `${state.origin}/.well-known/oauth-protected-resource${url.pathname}`
      return json(401, {}, { 'WWW-Authenticate': `Bearer resource_metadata="${metadata}"` })
    }
    if (!url.pathname.endsWith('/mcp')) return json(404, {})
    const id = request.headers['mcp-session-id'] as string | undefined
    let session = id ? sessions.get(id) : undefined
    if (id && !session) return json(lostStatus, { error: 'No valid session ID provided' })
    if (!session) {
      session = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (fresh) => void sessions.set(fresh, session!),
      })
      await create().connect(session)
    }
    await session.handleRequest(request, response, body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const state: RemoteServer = {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    signIns: 0,
    renewals: 0,
    endTokens: () => tokens.clear(),
    forgetSessions(status = 404) {
      sessions.clear()
      lostStatus = status
    },
    async [Symbol.asyncDispose]() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
  return state
}

/** Answers nothing before "initialize", as servers made with the Python SDK. */
function refuseStrangers(stream: SSEServerTransport): void {
  const { onmessage } = stream
  let isKnown = false
  stream.onmessage = (message) => {
    isKnown ||= 'method' in message && message.method === 'initialize'
    if (isKnown || !('id' in message)) return onmessage?.(message)
    const error = { code: -32602, message: 'Invalid request parameters' }
    void stream.send({ jsonrpc: '2.0', id: message.id!, error })
  }
}

const tokenOf = ({ headers }: IncomingMessage) => headers.authorization?.replace('Bearer ', '') ?? ''
