import { once } from 'node:events'
import { connect, isIPv4, type Socket } from 'node:net'

import type { ProxyEndpoint } from './endpoint.ts'

type SocksEndpoint = Extract<ProxyEndpoint, { kind: 'socks' }>

const TIMEOUT_MS = 30_000

/** A connection to a host through a SOCKS proxy, which also looks up the host's name. */
export async function connectThroughSocks(proxy: SocksEndpoint, host: string, port: number): Promise<Socket> {
  const socket = connect({ host: proxy.host, port: proxy.port, noDelay: true })
  const timer = setTimeout(
    () => socket.destroy(new Error(`The proxy ${proxy.displayOrigin} does not answer`)),
    TIMEOUT_MS,
  )
  try {
    await once(socket, 'connect')
    await (proxy.version === 4 ? askSocks4 : askSocks5)(socket, proxy, host, port)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  } finally {
    clearTimeout(timer)
  }
}

/** With the later addition that lets the proxy resolve names: an address of 0.0.0.x announces one. */
async function askSocks4(
  socket: Socket,
  { userId = '', displayOrigin }: SocksEndpoint,
  host: string,
  port: number,
) {
  const address = isIPv4(host) ? host.split('.').map(Number) : [0, 0, 0, 1]
  const name = isIPv4(host) ? '' : `${host}\0`
  socket.write(
    Buffer.concat([
      Buffer.from([4, 1, port >> 8, port & 0xff, ...address]),
      Buffer.from(`${userId}\0${name}`),
    ]),
  )
  const GRANTED = 90
  const [, answer] = await readExactly(socket, 8)
  if (answer !== GRANTED) throw new Error(`The proxy ${displayOrigin} refused ${host}:${port} (${answer})`)
}

/** RFC 1928 and, for name and password, RFC 1929. */
async function askSocks5(socket: Socket, proxy: SocksEndpoint, host: string, port: number) {
  const [NONE, PASSWORD] = [0, 2]
  socket.write(Buffer.from(proxy.userId ? [5, 2, NONE, PASSWORD] : [5, 1, NONE]))
  const [, method] = await readExactly(socket, 2)
  if (method === PASSWORD) {
    socket.write(Buffer.concat([Buffer.from([1]), withLength(proxy.userId), withLength(proxy.password)]))
    const [, failed] = await readExactly(socket, 2)
    if (failed) throw new Error(`The proxy ${proxy.displayOrigin} refused the name or password`)
  } else if (method !== NONE) {
    throw new Error(`The proxy ${proxy.displayOrigin} wants a login that it wasn't given`)
  }

  const [IPV4, NAME] = [1, 3]
  const portBytes = Buffer.from([port >> 8, port & 0xff])
  socket.write(Buffer.concat([Buffer.from([5, 1, 0, NAME]), withLength(host), portBytes]))
  const [, failure, , kind] = await readExactly(socket, 4)
  if (failure) throw new Error(`The proxy ${proxy.displayOrigin} refused ${host}:${port} (${failure})`)
  const length = kind === IPV4 ? 4 : kind === NAME ? (await readExactly(socket, 1))[0]! : 16
  await readExactly(socket, length + 2)
}

function withLength(text = ''): Buffer {
  const bytes = Buffer.from(text)
  return Buffer.concat([Buffer.from([bytes.length]), bytes])
}

async function readExactly(socket: Socket, length: number): Promise<Buffer> {
  for (;;) {
    const data = socket.read(length) as Buffer | null
    if (data?.length === length) return data
    if (data || socket.readableEnded || socket.destroyed) throw new Error('The proxy closed the connection')
    await Promise.race([once(socket, 'readable'), once(socket, 'close')])
  }
}
