import { once } from 'node:events'
import net from 'node:net'
import tls from 'node:tls'

const PATIENCE_MS = 30_000
const DEFAULT_PORTS: Record<string, number> = { 'http:': 80, 'https:': 443 }
const SOCKS_PORT = 1080

/**
 * A connection to a host, straight or through the next proxy: "direct", "http://…", "https://…",
 * "socks4://…" or "socks5://…", with name and password in the address where the proxy wants them.
 */
export async function connectThrough(
  route: string,
  host: string,
  port: number,
  lookup?: net.LookupFunction,
): Promise<net.Socket> {
  if (route === 'direct') return connect(host, port, { lookup })
  const proxy = new URL(route)
  if (!/^socks[45]?:$/.test(proxy.protocol))
    return agree(await connectToProxy(proxy), (socket) => askHttp(socket, proxy, host, port))
  const { hostname, username, password } = proxy
  const login = { userId: decodeURIComponent(username), password: decodeURIComponent(password) }
  const version = proxy.protocol === 'socks4:' ? 4 : 5
  const place = { host: bare(hostname), port: Number(proxy.port) || SOCKS_PORT }
  return connectThroughSocks({ version, ...place, ...login }, host, port)
}

interface SocksProxy {
  version: 4 | 5
  host: string
  port: number
  userId?: string
  password?: string
}

/** The proxy also looks up the host's name. */
export async function connectThroughSocks(
  proxy: SocksProxy,
  host: string,
  port: number,
): Promise<net.Socket> {
  const ask = proxy.version === 4 ? askSocks4 : askSocks5
  return agree(await connect(proxy.host, proxy.port), (socket) => ask(socket, proxy, host, port))
}

export function connectToProxy(proxy: URL): Promise<net.Socket> {
  const defaultPort = DEFAULT_PORTS[proxy.protocol]
  if (!defaultPort) throw new Error(`Proxies of the kind "${proxy.protocol}" are not supported`)
  return connect(bare(proxy.hostname), Number(proxy.port) || defaultPort, {
    secure: proxy.protocol === 'https:',
  })
}

/** IPv6 addresses stand in brackets in addresses, and only there. */
export const bare = (hostname: string): string => hostname.replace(/^\[(.*)\]$/, '$1')

export function proxyAuthorization({ username, password }: URL): string | undefined {
  if (!username) return undefined
  const pair = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`
  return `Basic ${Buffer.from(pair).toString('base64')}`
}

async function connect(
  host: string,
  port: number,
  { secure = false, lookup }: { secure?: boolean; lookup?: net.LookupFunction } = {},
): Promise<net.Socket> {
  const socket = secure
    ? tls.connect({ host, port, servername: net.isIP(host) ? undefined : host })
    : net.connect({ host, port, lookup })
  socket.setNoDelay(true)
  await inTime(socket, `${host}:${port} does not answer`, once(socket, secure ? 'secureConnect' : 'connect'))
  return socket
}

/** What is said with a proxy before the connection leads to the host. */
async function agree(socket: net.Socket, ask: (socket: net.Socket) => Promise<void>): Promise<net.Socket> {
  try {
    await inTime(socket, 'The proxy does not answer', ask(socket))
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}

async function inTime(socket: net.Socket, complaint: string, step: Promise<unknown>): Promise<void> {
  const timer = setTimeout(() => socket.destroy(new Error(complaint)), PATIENCE_MS)
  try {
    await step
  } finally {
    clearTimeout(timer)
  }
}

async function askHttp(socket: net.Socket, proxy: URL, host: string, port: number): Promise<void> {
  const target = `${net.isIPv6(host) ? `[${host}]` : host}:${port}`
  const authorization = proxyAuthorization(proxy)
  const headers = [`Host: ${target}`, ...(authorization ? [`Proxy-Authorization: ${authorization}`] : [])]
  socket.write(`CONNECT ${target} HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`)
  let answer = Buffer.alloc(0)
  while (!answer.includes('\r\n\r\n')) answer = Buffer.concat([answer, await read(socket)])
  const end = answer.indexOf('\r\n\r\n') + 4
  const [, status] = /^HTTP\/1\.\d (\d+)/.exec(answer.toString('latin1')) ?? []
  if (status !== '200')
    throw new Error(`The proxy ${proxy.host} refused ${target} (${status ?? 'no answer'})`)
  if (answer.length > end) socket.unshift(answer.subarray(end))
}

const SOCKS_ERRORS: Record<number, string> = {
  1: 'general failure',
  2: 'not allowed',
  3: 'network unreachable',
  4: 'host unreachable',
  5: 'connection refused',
  6: 'time is up',
}

/** RFC 1928 and, for name and password, RFC 1929. */
async function askSocks5(socket: net.Socket, proxy: SocksProxy, host: string, port: number): Promise<void> {
  const [NONE, PASSWORD] = [0, 2]
  socket.write(Buffer.from(proxy.userId ? [5, 2, NONE, PASSWORD] : [5, 1, NONE]))
  const [, method] = await readExactly(socket, 2)
  if (method === PASSWORD) {
    socket.write(Buffer.concat([Buffer.from([1]), withLength(proxy.userId), withLength(proxy.password)]))
    const [, failed] = await readExactly(socket, 2)
    if (failed) throw new Error(`The proxy ${proxy.host} refused the name or password`)
  } else if (method !== NONE) {
    throw new Error(`The proxy ${proxy.host} wants a login that we don't have`)
  }

  const [IPV4, NAME] = [1, 3]
  const portBytes = Buffer.from([port >> 8, port & 0xff])
  socket.write(Buffer.concat([Buffer.from([5, 1, 0, NAME]), withLength(host), portBytes]))
  const [, failure, , kind] = await readExactly(socket, 4)
  if (failure) throw new Error(`The proxy ${proxy.host} refused ${host}: ${SOCKS_ERRORS[failure] ?? failure}`)
  const length = kind === IPV4 ? 4 : kind === NAME ? (await readExactly(socket, 1))[0]! : 16
  await readExactly(socket, length + 2)
}

/** The length has one byte: of a longer text the proxy would take the rest for something else, such as another port. */
function withLength(text = ''): Buffer {
  const bytes = Buffer.from(text)
  if (bytes.length > 255) throw new Error('A host, name or password is too long for a SOCKS proxy')
  return Buffer.concat([Buffer.from([bytes.length]), bytes])
}

/** With the later addition that lets the proxy look up names: an address of 0.0.0.x announces one. */
async function askSocks4(
  socket: net.Socket,
  { host: place, userId = '' }: SocksProxy,
  host: string,
  port: number,
): Promise<void> {
  const GRANTED = 90
  const address = net.isIPv4(host) ? host.split('.').map(Number) : [0, 0, 0, 1]
  const name = net.isIPv4(host) ? '' : `${host}\0`
  const start = Buffer.from([4, 1, port >> 8, port & 0xff, ...address])
  socket.write(Buffer.concat([start, Buffer.from(`${userId}\0${name}`)]))
  const [, answer] = await readExactly(socket, 8)
  if (answer !== GRANTED) throw new Error(`The proxy ${place} refused ${host} (${answer})`)
}

async function read(socket: net.Socket): Promise<Buffer> {
  for (;;) {
    const data = socket.read() as Buffer | null
    if (data) return data
    if (socket.readableEnded || socket.destroyed) throw new Error('The proxy closed the connection')
    await Promise.race([once(socket, 'readable'), once(socket, 'close')])
  }
}

async function readExactly(socket: net.Socket, length: number): Promise<Buffer> {
  let data = Buffer.alloc(0)
  while (data.length < length) data = Buffer.concat([data, await read(socket)])
  if (data.length > length) socket.unshift(data.subarray(length))
  return data.subarray(0, length)
}
