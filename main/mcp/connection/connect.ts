import { STATUS_CODES } from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { stripVTControlCharacters } from 'node:util'

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import type { FetchLike, Transport } from '@modelcontextprotocol/sdk/shared/transport.js'

import type { McpServerRecord, McpServerType } from '@shared/data/mcp'

import { isNodeError } from '../../core/fs'
import { t } from '../../core/i18n'
import { PROGRAM_NAME, PROGRAM_VERSION } from '../../core/program'
import { raceWithAbort } from '@shared/utils/raceWithAbort'
import { findCommandInShellEnv } from '../../services/environment/executables'
import { getRawShellEnv, getShellEnv } from '../../services/environment/shellEnvironment'
import { refuseLocalAddress } from '../../services/network/remoteAddress'
import { isSameService, takeLogin } from '../../services/network/serviceFetch'
import { createInMemoryMcpServer } from '../builtin'
import { isWrongAnswer, listenTo, type Notices } from '../requests'
import { getResolvedMcpConfig } from '../packages/launchConfig'
import { signIn } from '../signIn/signIn'
import { openQuestions, SignInNeededError, StoredSignIn } from '../signIn/StoredSignIn'
import { buildStdioEnvironment, registryEnvironment } from './environment'
import { StdioTransport } from './StdioTransport'

interface ConnectOptions {
  signal: AbortSignal
  /** Whether the person waits for this, so that a page may open for signing in. */
  mayAskUser: boolean
  notices: Notices
  onOutput(stream: 'stdout' | 'stderr', text: string): void
}

/** `npx` and `uvx` download the server at its first start. */
const START_TIMEOUT_MS = 180_000
const ANSWER_TIMEOUT_MS = 60_000

/** The client of a server that is ready for work. */
export function connect(server: McpServerRecord, options: ConnectOptions): Promise<Client> {
  return WAYS[server.type ?? (server.command ? 'stdio' : 'streamableHttp')](server, options)
}

const WAYS: Readonly<Record<McpServerType, typeof connect>> = {
  inMemory: connectOwn,
  stdio: connectProgram,
  streamableHttp: connectRemote,
  sse: connectRemote,
}

async function connectOwn({ name, args, env }: McpServerRecord, options: ConnectOptions): Promise<Client> {
  const own = await createInMemoryMcpServer(name, args, env)
  const [near, far] = InMemoryTransport.createLinkedPair()
  await own.connect(far)
  return open(near, START_TIMEOUT_MS, options)
}

// ---- programs -------------------------------------------------------------------------------------------------

async function connectProgram(server: McpServerRecord, options: ConnectOptions): Promise<Client> {
  const launch = await resolveLaunch(server)
  let lastWords = ''
  const transport = new StdioTransport({
    ...(await findProgram(launch, server.registryUrl)),
    args: launch.args ?? [],
    cwd: server.dxtPath ?? os.homedir(),
    onOutput: (stream, output) => {
      const text = stripVTControlCharacters(output)
      lastWords = (lastWords + text).slice(-MAX_LAST_WORDS)
      options.onOutput(stream, text)
    },
  })
  try {
    return await open(transport, START_TIMEOUT_MS, options)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) throw missingProgram(launch.command)
    // By then its process has ended, and what it said before tells more than that it did.
    const isEnded = error instanceof Error && error.message.includes('Connection closed')
    if (!isEnded || !lastWords.trim()) throw error
    throw new Error(t('mcp.error.ended', { reason: pickReason(lastWords, launch.command) }), { cause: error })
  }
}
const MAX_LAST_WORDS = 4000

/** The line that names the fault; all of them stand in the server's log. */
function pickReason(words: string, command = ''): string {
  const lines = words.trim().split('\n')
  const { name } = path.parse(command)
  const named = lines.find(
    (line) =>
      // As "docker: invalid reference format", before a line on where to find help.
      line.startsWith(`${name}: `) ||
      (/(?:error|exception|fatal)\b.*:\s*\S/i.test(line) && !/^\s*(?:at|throw) /.test(line)),
  )
  return (named ?? lines.at(-1)!).trim()
}

async function resolveLaunch(
  server: McpServerRecord,
): Promise<Pick<McpServerRecord, 'command' | 'args' | 'env'>> {
  if (!server.dxtPath) return server
  // There the variables hold what the person has filled in, too.
  const launch = await getResolvedMcpConfig(server.dxtPath, server.env)
  if (!launch) throw new Error(t('mcp.error.broken_package'))
  return { ...launch, env: { ...launch.env, ...server.env } }
}

/** The person's own programs run as in a terminal; only where there is none, ours do, which need variables of their own. */
async function findProgram(
  { command = '', env }: Pick<McpServerRecord, 'command' | 'env'>,
  registryUrl: string | undefined,
): Promise<{ file: string; env: Record<string, string> }> {
  const name = command.trim()
  if (!name) throw new Error(t('mcp.error.no_command'))
  const complete = (shellEnv: Record<string, string>) =>
    buildStdioEnvironment({ ...shellEnv, ...registryEnvironment(registryUrl) }, env)
  const own = complete(await getRawShellEnv())
  if (/[\\/]/.test(name)) return { file: name, env: own }
  for (const environment of [own, complete(await getShellEnv())]) {
    const file = await findCommandInShellEnv(name, environment)
    if (file) return { file, env: environment }
  }
  if (name === 'node') return { file: process.execPath, env: own }
  throw missingProgram(name)
}

/** Who copies a whole line from the instructions of a server puts it where only the program belongs. */
function missingProgram(command = ''): Error {
  const program = command.trim()
  const key = /\s/.test(program) ? 'mcp.error.program_with_arguments' : 'mcp.error.program_missing'
  return new Error(t(key, { program }))
}

// ---- remote servers -------------------------------------------------------------------------------------------

type CreateTransport = (signIn?: StoredSignIn) => Transport

async function connectRemote(server: McpServerRecord, options: ConnectOptions): Promise<Client> {
  const address = URL.parse(server.baseUrl ?? '')
  if (!address || !/^https?:$/.test(address.protocol)) throw new Error(t('mcp.error.bad_address'))
  const headers = new Headers(server.headers)
  const url = takeLogin(address, headers)
  // Who has given a key wants no other way in.
  const hasKey = headers.has('authorization')
  const ask = fetchWith(headers, url)
  const overHttp: CreateTransport = (authProvider) =>
    new StreamableHTTPClientTransport(url, { fetch: ask, authProvider })
  const overSse: CreateTransport = (authProvider) => new SSEClientTransport(url, { fetch: ask, authProvider })
  const [first, second] = server.type === 'sse' ? [overSse, overHttp] : [overHttp, overSse]

  const attempt = async (create: CreateTransport) => {
    if (hasKey) return open(create(), ANSWER_TIMEOUT_MS, options)
    const openStored = () => open(create(new StoredSignIn(server.baseUrl!)), ANSWER_TIMEOUT_MS, options)
    if (!options.mayAskUser || !openQuestions.has(server.baseUrl!)) {
      try {
        return await openStored()
      } catch (error) {
        if (!(error instanceof SignInNeededError) || !options.mayAskUser) throw error
      }
    }
    await signIn(server.baseUrl!, create, ask, options.signal)
    return openStored()
  }
  try {
    return await attempt(first)
  } catch (error) {
    if (!isOtherTransport(error)) throw explain(error, url.host)
    // People don't know which of the two a server speaks.
    return attempt(second).catch(() => {
      throw explain(error, url.host)
    })
  }
}

/**
 * What the person has given for a server is for it alone; where one signs in, it may name somebody else. One of the outside
 * has nothing to ask in this computer's network.
 */
export const fetchWith =
  (given: Headers, server: URL): FetchLike =>
  async (target, init) => {
    const headers = new Headers(init?.headers)
    const { href } = new URL(target)
    if (isSameService(server, new URL(href))) {
      for (const [name, value] of given) if (!headers.has(name)) headers.set(name, value)
    } else if (await isOutside(server.href)) await refuseLocalAddress(href)
    return fetch(target, { ...init, headers })
  }

const isOutside = (address: string): Promise<boolean> =>
  refuseLocalAddress(address).then(
    () => true,
    () => false,
  )

/** The SDK repeats whole pages of whatever else answers there. */
function explain(error: unknown, host: string): unknown {
  if (!(error instanceof Error)) return error
  const { message, name } = error
  const status = Number((error as { code?: unknown }).code)
  if (message === 'fetch failed') return new Error(t('mcp.error.unreachable', { host }), { cause: error })
  const passedOn = /Redirect to (?:plain http not followed; try )?(\S+)/.exec(message)?.[1]
  if (passedOn) return new Error(t('mcp.error.passed_on', { host, address: passedOn }), { cause: error })
  if (status >= 400) {
    const reason = /endpoint: ([^<]{1,200})$/.exec(message)?.[1] ?? STATUS_CODES[status]
    return new Error(t('mcp.error.refused', { host, status, reason }), { cause: error })
  }
  const isNoAnswer = /content type/i.test(message) || name === 'SyntaxError' || isWrongAnswer(error)
  return isNoAnswer ? new Error(t('mcp.error.no_mcp_server', { host }), { cause: error }) : error
}

/** How a server that speaks the other transport refuses a request. */
function isOtherTransport(error: unknown): boolean {
  const { code } = error as { code?: unknown }
  return error instanceof Error && [400, 404, 405, 406, 415].includes(Number(code))
}

// ---- both -----------------------------------------------------------------------------------------------------

async function open(transport: Transport, timeoutMs: number, options: ConnectOptions): Promise<Client> {
  options.signal.throwIfAborted()
  const client = new Client({ name: PROGRAM_NAME, version: PROGRAM_VERSION })
  listenTo(client, options.notices)
  client.onerror = (error) => closeWhenLost(client, error)
  const timeout = new AbortController()
  const giveUp = () =>
    timeout.abort(new Error(t('mcp.error.no_answer', { seconds: Math.round(timeoutMs / 1000) })))
  const timer = setTimeout(giveUp, timeoutMs)
  const signal = AbortSignal.any([options.signal, timeout.signal])
  try {
    // A server that doesn't even let us in is no request yet, for which the client would have a limit.
    await raceWithAbort(client.connect(transport, { timeout: timeoutMs, signal }), signal)
    return client
  } catch (error) {
    await transport.close()
    throw signal.aborted ? signal.reason : error
  } finally {
    clearTimeout(timer)
  }
}

/** Ends calls whose answers can't come any more; the next use connects anew. */
function closeWhenLost(client: Client, error: Error): void {
  // The SDK would go on with a new session, in which strict servers refuse all calls: nobody has said "initialize".
  if (error instanceof SseError) void client.close()
  // Over HTTP each call has a connection of its own, so the server may still be there.
  else if (error.message.startsWith('Maximum reconnection attempts'))
    client.ping().catch(() => client.close())
}
