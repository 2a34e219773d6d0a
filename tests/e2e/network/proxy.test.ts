import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

import { afterAll, beforeAll, expect, it } from 'vitest'

import { type StartedApp, startApp } from '@tests/support/startApp'

/** Answers everything itself, so that hosts need not exist, and notes what it was asked for. */
async function startServer() {
  const visited: string[] = []
  const server = http.createServer((request, response) => {
    visited.push(request.url!)
    response.end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  return { visited, origin: `http://127.0.0.1:${port}`, close: () => server.close() }
}

const preload = pathToFileURL(path.resolve('main/services/network/proxy/preload.ts')).href

/** Lets the test use the network as the main process and as a script that it starts. */
const PROBE = `
import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import http from 'node:http'
if (/(index|start)[.]js$/.test(process.argv[1])) {
  const script = 'for (const url of process.argv.slice(1)) await fetch(url).catch(() => {})'
  const options = ['--import', '${preload}', '--input-type=module', '-e', script]
  const visitAs = {
    main: async (urls) => { for (const url of urls) await fetch(url).catch(() => {}) },
    child: (urls) => new Promise((resolve) => execFile(process.execPath, [...options, ...urls], resolve)),
  }
  const server = http.createServer(async (request, response) => {
    const { searchParams } = new URL(request.url, 'http://probe')
    await visitAs[searchParams.get('who')](searchParams.getAll('url'))
    response.end()
  })
  server.listen(0, '127.0.0.1', () => writeFileSync(process.env.PROBE_PORT, String(server.address().port)))
  server.unref()
}`

type Server = Awaited<ReturnType<typeof startServer>>
let proxy: Server
let site: Server
let app: StartedApp
let probe: string

beforeAll(async () => {
  proxy = await startServer()
  site = await startServer()
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-proxy-'))
  const [file, port] = [path.join(folder, 'probe.mjs'), path.join(folder, 'port')]
  writeFileSync(file, PROBE)
  app = await startApp({
    folder,
    env: { NODE_OPTIONS: `--import=${pathToFileURL(file).href}`, PROBE_PORT: port },
  })
  probe = `http://127.0.0.1:${readFileSync(port, 'utf8')}`
})
afterAll(async () => {
  await app.stop()
  proxy.close()
  site.close()
})

type Visitor = 'page' | 'main' | 'child'

/** Where the requests of the visitor arrive. */
async function visit(who: Visitor, ...urls: string[]) {
  proxy.visited.length = site.visited.length = 0
  if (who === 'page') for (const url of urls) await loadImage(url)
  else await fetch(`${probe}/?${new URLSearchParams([['who', who], ...urls.map((url) => ['url', url])])}`)
  return { who, proxy: [...proxy.visited], site: [...site.visited] }
}

/** Pages may show pictures from elsewhere, and fetch nothing else. */
const loadImage = (url: string) =>
  app.page.evaluate(
    (src) => new Promise((resolve) => Object.assign(new Image(), { src, onload: resolve, onerror: resolve })),
    url,
  )

/** Takes effect a moment later. */
const choose = (settings: Record<string, string>) =>
  app.page.evaluate((values) => window.api.preference.setMultiple(values), settings)

it('gives pages, the main process and its scripts the same way, also when it changes', async () => {
  const visitors: Visitor[] = ['page', 'main', 'child']
  await choose({
    'app.proxy.mode': 'custom',
    'app.proxy.url': proxy.origin,
    'app.proxy.bypass_rules': '*.corp, 10.0.0.0/8',
  })
  for (const who of visitors) {
    const outside = [`http://shop.example/${who}`, `${site.origin}/${who}`]
    const urls = [`http://files.corp/${who}`, `http://10.1.2.3/${who}`, ...outside]
    await expect.poll(() => visit(who, ...urls)).toEqual({ who, proxy: outside, site: [] })
  }
  await choose({ 'app.proxy.bypass_rules': '127.0.0.0/8' })
  for (const who of visitors) {
    const urls = [`http://files.corp/2/${who}`, `${site.origin}/2/${who}`]
    await expect
      .poll(() => visit(who, ...urls))
      .toEqual({ who, proxy: [`http://files.corp/2/${who}`], site: [`/2/${who}`] })
  }
  await choose({ 'app.proxy.mode': 'none' })
  for (const who of visitors) {
    const urls = [`http://files.corp/3/${who}`, `${site.origin}/3/${who}`]
    await expect.poll(() => visit(who, ...urls)).toEqual({ who, proxy: [], site: [`/3/${who}`] })
  }
})
