import http from 'node:http'
import net, { type AddressInfo } from 'node:net'

import { beforeAll, expect, it } from 'vitest'

import { CitationPreviews } from './citationPreviews'
import { stripMarkdownImagesAndLinks } from './readable/stripMarkdown'

const ARTICLE = `<article><h1>Foxes</h1><p>A <a href="/fox">fox</a> hunts. ${'It sleeps at noon. '.repeat(40)}</p></article>`
const silentAsked = Promise.withResolvers<void>()
const server = http.createServer(({ url }, response) => {
  if (url === '/silent') silentAsked.resolve()
  else if (url === '/gone') response.writeHead(410).end()
  else if (url === '/moved') response.writeHead(302, { Location: '/fox' }).end()
  else response.end(`<html><body><nav>Menu</nav>${ARTICLE}</body></html>`)
})
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return () => {
    server.close().closeAllConnections()
  }
})
const previews = new CitationPreviews({
  lookup: async () => [{ address: '93.184.216.34', family: 4 }],
  connect: async () => net.connect((server.address() as AddressInfo).port, '127.0.0.1'),
})

it('shows the first words of a page, and nothing of pages that can not be had', async () => {
  const urls = ['moved', 'gone'].map((path) => `http://example.com/${path}`)
  const [moved, ...nothing] = await Promise.all(
    [...urls, 'http://127.0.0.1/', 'mailto:a@b.c'].map((url) => previews.fetch(url, 'view')),
  )
  expect(moved).toContain('A fox hunts. It sleeps at noon.')
  expect(moved).toHaveLength(300)
  expect(nothing).toEqual(['', '', ''])
})

it('ends what a closed view has asked for, queued or running', async () => {
  const asked = Array.from({ length: 6 }, () => previews.fetch('http://example.com/silent', 'closed'))
  const other = previews.fetch('http://example.com/fox', 'open')
  await silentAsked.promise
  previews.cancel('closed')
  expect(await Promise.all(asked)).toEqual(Array(6).fill(''))
  expect(await other).toContain('fox')
})

it.each([
  ['see [docs](u) here', 'see docs here'],
  ['a ![logo](p.png) b', 'a  b'],
  ['x [y] z [w](v)', 'x [y] z [w](v)'],
  ['[a](b(c))', 'a)'],
])('makes %j plain', (markdown, text) => expect(stripMarkdownImagesAndLinks(markdown)).toBe(text))
