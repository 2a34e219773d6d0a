import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'

import { reportError } from '../errors'
import type { PageServer, ProxyRoute } from '../types'
import type { PageConnection, Visitor } from './pageConnection'
import { guardContent, refuse, sendFile, typeOf } from './sendFile'

type ByteHandler = Parameters<PageServer['handleBytes']>[1]

export interface Admission {
  visitor: Visitor
  connection: PageConnection
}

/** What the application decides; it may do so before the server runs and at any time after. */
export const decisions = {
  byteHandlers: new Map<string, ByteHandler>(),
  mayRead: (_path: string): boolean | Promise<boolean> => false,
  proxyRoute: (() => 'direct') as ProxyRoute,
}

/** Answers the requests that only a page with a token may make; `rest` is the address behind the token. */
export async function serveGuarded(
  { visitor }: Admission,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  rest: string,
): Promise<void> {
  const [, kind, place = ''] = /^(\w+)\/?(.*)$/s.exec(rest) ?? []
  if (kind === 'file') return sendUserFile(request, response, place)
  if (kind === 'bytes') return sendBytes(visitor, request, response, url, place)
  if (kind === 'open' && request.method === 'POST') {
    const { searchParams } = url
    const wish = { url: searchParams.get('url') ?? '', isDialog: searchParams.has('dialog') }
    const isAllowed = visitor.allowsWindow(wish)
    return void response.end(isAllowed ? 'allow' : 'deny')
  }
  refuse(response, 404)
}

async function sendUserFile(
  request: IncomingMessage,
  response: ServerResponse,
  place: string,
): Promise<void> {
  let file: string
  try {
    file = fileURLToPath(`file:///${place.replace(/^\/+/, '')}`)
  } catch {
    return refuse(response, 404)
  }
  if (!(await decisions.mayRead(file))) return refuse(response, 403)
  await sendFile(request, response, file, { 'Cache-Control': 'no-cache', ...guardContent(typeOf(file)) })
}

async function sendBytes(
  visitor: Visitor,
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  place: string,
): Promise<void> {
  const route = [...decisions.byteHandlers.keys()]
    .filter((name) => place === name || place.startsWith(`${name}/`))
    .toSorted((a, b) => b.length - a.length)[0]
  if (route === undefined) return refuse(response, 404)
  try {
    const answer = await decisions.byteHandlers.get(route)!({
      event: visitor.event(),
      method: request.method!,
      path: decodeURIComponent(place.slice(route.length + 1)),
      query: url.searchParams,
      headers: request.headers as Record<string, string | undefined>,
      body: request,
    })
    const type = Object.entries(answer.headers ?? {}).find(([name]) => /^content-type$/i.test(name))?.[1]
    response.writeHead(answer.status, { ...guardContent(type ?? ''), ...answer.headers })
    if (answer.body instanceof Readable) await pipeline(answer.body, response)
    else response.end(answer.body)
  } catch (error) {
    const isGone = response.destroyed || request.destroyed
    if (!isGone) reportError(error, `answering the byte route "${route}"`)
    if (response.headersSent) response.destroy()
    else refuse(response, 500)
  }
}
