import http from 'node:http'
import net, { type AddressInfo } from 'node:net'
import { inflateRawSync } from 'node:zlib'

import { expect, it, onTestFinished } from 'vitest'

import { LinkPreviews } from './linkPreviews'
import { diagramHandlers, getPlantUMLImageUrl } from './plantUml'

async function serve(answer: http.RequestListener): Promise<number> {
  const server = http.createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close().closeAllConnections()
  })
  return (server.address() as AddressInfo).port
}

it('reads pages and pictures for the cards of links, and nothing else', async () => {
  const port = await serve(({ url }, response) => {
    const type = {
      '/page': 'text/html; charset=utf-8',
      '/icon.png': 'image/png',
      '/drawing': 'image/svg+xml',
    }[url!]
    response.writeHead(200, { 'Content-Type': type ?? 'application/zip' }).end('<b>')
  })
  const previews = new LinkPreviews({
    lookup: async () => [{ address: '93.184.216.34', family: 4 }],
    connect: async () => net.connect(port, '127.0.0.1'),
  })
  const site = 'http://example.com'
  expect(await previews.fetchPage(`${site}/page`, 'me')).toBe('<b>')
  expect(await previews.fetchPage(`${site}/icon.png`, 'me')).toBe('')
  expect(await previews.fetchImage(`${site}/icon.png`, 'me')).toBe('data:image/png;base64,PGI+')
  expect(await previews.fetchImage(`${site}/drawing`, 'me')).toBe('')
  expect(await previews.fetchPage(`http://127.0.0.1:${port}/page`, 'me')).toBe('')
})

const PLAIN = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/'
const PLANTUML = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_'

it('has a PlantUML server draw, on this computer too', async () => {
  const port = await serve(({ url }, response) => {
    const code = url!
      .split('/')
      .at(-1)!
      .replace(/./g, (letter) => PLAIN[PLANTUML.indexOf(letter)]!)
    const source = inflateRawSync(Buffer.from(code, 'base64')).toString()
    response.writeHead(source === 'bad' ? 400 : 200).end(`${url!.split('/', 3).join('/')} ${source}`)
  })
  const server = `http://127.0.0.1:${port}/uml/`
  const draw = (source: string) =>
    diagramHandlers['diagram.draw_plantuml']({ server, source }, { senderId: null })
  expect(await draw('Ann -> Bob: Grüße')).toMatchObject({ status: 200, svg: '/uml/svg Ann -> Bob: Grüße' })
  expect(await draw('bad')).toMatchObject({ status: 400, svg: '' })
  expect(() => getPlantUMLImageUrl('file:///etc', 'svg', 'a')).toThrow('Not the address of a server')
})
