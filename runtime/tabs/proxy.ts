import { once } from 'node:events'
import http from 'node:http'
import type { AddressInfo } from 'node:net'

import { createCredential, refuseStranger, refuseStrangersTunnel } from '../server/credential'
import { createNetwork, type Locate } from '../server/network'
import { refuse } from '../server/sendFile'
import type { ProxyRoute } from '../types'

/**
 * An empty page. The browser learns the credential of its proxy with the first page that comes from there, and what a
 * file shows of the web would wait for it in vain.
 */
export const FIRST_PAGE = 'http://first-page.localhost/'

/**
 * The way of one browser to the network. It has a server of its own, so that nothing it asks for is ever taken for a
 * request of the application's pages.
 */
export async function openProxy(route: ProxyRoute, locate?: Locate) {
  const network = createNetwork(route, locate)
  const credential = createCredential()
  const server = http.createServer((request, response) => {
    if (!credential.fits(request)) return refuseStranger(response)
    const url = URL.parse(request.url!)
    if (url?.href === FIRST_PAGE) response.writeHead(200, { 'Content-Type': 'text/html' }).end()
    else if (url) void network.forward(request, response, url)
    else refuse(response, 400)
  })
  server.on('connect', (request, socket, head: Buffer) => {
    if (credential.fits(request)) void network.tunnel(request.url!, socket, head)
    else refuseStrangersTunnel(socket)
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
