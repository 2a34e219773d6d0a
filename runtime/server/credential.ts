import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Duplex } from 'node:stream'

const CHALLENGE = 'Proxy-Authenticate: Basic realm="browser"'

/** What a browser proves itself with to its proxy; no other program learns it. */
export interface Credential {
  username: string
  password: string
  fits(request: IncomingMessage): boolean
}

export function createCredential(): Credential {
  const username = 'browser'
  const password = randomBytes(32).toString('hex')
  const proof = Buffer.from(`Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`)
  return {
    username,
    password,
    fits({ headers }) {
      const given = Buffer.from(headers['proxy-authorization'] ?? '')
      return given.length === proof.length && timingSafeEqual(given, proof)
    },
  }
}

export function refuseStranger(response: ServerResponse): void {
  const [name, value] = CHALLENGE.split(': ') as [string, string]
  response.writeHead(407, { [name]: value, 'Content-Length': 0 }).end()
}

export function refuseStrangersTunnel(socket: Duplex): void {
  socket.on('error', () => socket.destroy())
  socket.end(`HTTP/1.1 407 Proxy Authentication Required\r\n${CHALLENGE}\r\nContent-Length: 0\r\n\r\n`)
}
