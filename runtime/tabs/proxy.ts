import { once } from 'node:events'
import type { AddressInfo } from 'node:net'

import { createCredential, refuseStranger, refuseStrangersTunnel } from '../server/credential'
import { http } from '../server/http'
import { createNetwork } from '../server/network'
import { refuse } from '../server/sendFile'
import type { ProxyRoute } from '../types'

/**
 * The way of one browser to the network. It has a server of its own, so that nothing it asks for is ever taken for a
 * request of the application's pages, and each address is judged.
 */
export async function openProxy(route: ProxyRoute, mayRequest: (url: string) => boolean | Promise<boolean>) {
  const network = createNetwork(route)
  const credential = createCredential()
  const server = http.createServer((request, response) => {
    if (!credential.fits(request)) return refuseStranger(response)
    const serve = async () => {
      const url = URL.parse(request.url!)
      if (!url) return refuse(response, 400)
      if (!(await mayRequest(url.href))) return refuse(response, 403)
      await network.forward(request, response, url)
    }
    serve().catch(() => response.destroy()) // To the page it is as if the host itself were out of reach.
  })
  server.on('connect', (request, socket, head: Buffer) => {
    if (!credential.fits(request)) return refuseStrangersTunnel(socket)
    socket.on('error', () => socket.destroy())
    const open = async () => {
      if (await mayRequest(new URL(`https://${request.url!}`).href))
        await network.tunnel(request.url!, socket, head)
      else socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n')
    }
    open().catch(() => socket.destroy())
  })
  server.requestTimeout = 0
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    credential,
    port: (server.address() as AddressInfo).port,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}
