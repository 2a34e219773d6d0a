import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { text } from 'node:stream/consumers'

import { pageServer, type ProxyRoute } from '@runtime'
import { startHttpProxy, startSocksProxy } from '@runtime/fixtures/proxies'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { type TestApp, testApp } from '@tests/support/testApp'

import { loggerService } from '../../core/logger'
import { spawnScript } from '../environment/spawn'
import { ProxyScript } from './ProxyScript'
import { ProxyService } from './ProxyService'

const services = { DbService, PreferenceService, ProxyService }
let app: TestApp<typeof services>
let site: string
let answer = 'site'
let findRoute: ProxyRoute
const server = http.createServer((_request, response) => response.end(answer))

beforeEach(async () => {
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY']) {
    vi.stubEnv(name, undefined)
    vi.stubEnv(name.toLowerCase(), undefined)
  }
  vi.spyOn(pageServer, 'setProxyRoute').mockImplementation((route) => (findRoute = route))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  app = await testApp({ services })
})
afterEach(async () => {
  vi.useRealTimers()
  await app.stop()
  server.closeAllConnections()
  server.close()
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

async function choose(url: string, bypassRules = ''): Promise<void> {
  await app.get('PreferenceService').setMultiple({
    'app.proxy.mode': 'custom',
    'app.proxy.url': url,
    'app.proxy.bypass_rules': bypassRules,
  })
  await app.get('ProxyService').getRoutingSnapshot()
}

it('goes through proxies of every kind that want a name and password', async () => {
  const script = path.join(app.folder, 'script.mjs')
  writeFileSync(script, 'process.stdout.write(await (await fetch(process.argv[2])).text())')
  const run = (url: string) =>
    text(spawnScript(script, [url], { stdio: ['ignore', 'pipe', 'inherit'] }).stdout!)
  for (const proxy of [await startHttpProxy(), await startSocksProxy()]) {
    await choose(proxy.url)
    expect(await (await fetch(site, { method: 'POST', body: 'x' })).text()).toBe('site')
    expect(await run(site)).toBe('site')
    expect(await findRoute(site)).toBe(proxy.url)
    expect(proxy.visited).toHaveLength(2)
    proxy.close()
  }
})

it('stays as it is when the new address is no proxy', async () => {
  const service = app.get('ProxyService')
  await choose('http://127.0.0.1:9', 'a.corp')
  const before = [service.appliedProxyKey, await service.getRoutingSnapshot()]
  expect(before[1]).toMatchObject({
    mode: 'proxy',
    bypassRules: ['a.corp'],
    endpoint: { url: 'http://127.0.0.1:9/' },
  })
  await choose('ftp://127.0.0.1')
  expect([service.appliedProxyKey, await service.getRoutingSnapshot()]).toEqual(before)
  expect(await findRoute('http://b.corp')).toBe('http://127.0.0.1:9')
  expect(process.env.HTTP_PROXY).toBe('http://127.0.0.1:9')
})

it.each(['me:pass@word@127.0.0.1:9', 'http://me:pass@word@no host'])(
  'keeps the password of a proxy out of the log: %s',
  async (url) => {
    loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
    await choose(url)
    loggerService.finish()
    const log = readdirSync(app.folder).filter((name) => name.endsWith('.log'))
    const text = readFileSync(path.join(app.folder, log[0]!), 'utf8')
    expect(text).toContain('apply proxy: fixed_servers')
    expect(text).not.toMatch(/pass|word/)
  },
)

it.runIf(process.platform === 'linux')('follows the system while it changes, and its script', async () => {
  const proxy = await startHttpProxy()
  const address = new URL(proxy.url)
  const tellSystem = (...lines: string[]) =>
    writeFileSync(
      path.join(app.folder, 'settings'),
      lines.map((line) => `org.gnome.system.proxy${line}\n`).join(''),
    )
  mkdirSync(path.join(app.folder, 'bin'))
  writeFileSync(path.join(app.folder, 'bin/gsettings'), `#!/bin/sh\ncat ${app.folder}/settings`, {
    mode: 0o755,
  })
  vi.stubEnv('PATH', `${app.folder}/bin:${process.env.PATH}`)
  vi.stubEnv('XDG_CURRENT_DESKTOP', 'GNOME')
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })

  tellSystem(" mode 'manual'", ".http host 'Proxy.Corp'", '.http port 3128', " ignore-hosts ['*.corp']")
  const preferences = app.get('PreferenceService')
  await preferences.set('app.proxy.mode', 'none')
  await app.get('ProxyService').getRoutingSnapshot() // It has begun to follow the system before the clock stood still.
  await preferences.set('app.proxy.mode', 'system')
  await expect.poll(() => findRoute('https://example.com')).toBe('http://proxy.corp:3128')
  expect([await findRoute('https://a.corp'), await findRoute('http://localhost:1')]).toEqual([
    'direct',
    'direct',
  ])

  answer = `function FindProxyForURL(url, host) {
    return dnsDomainIs(host, '.corp') || isInNet(host, '127.0.0.1', '255.0.0.0') ? 'DIRECT' : 'PROXY ${address.host}; DIRECT'
  }`
  tellSystem(" mode 'auto'", ` autoconfig-url '${site}'`)
  vi.advanceTimersByTime(60_000)
  await expect.poll(() => findRoute('https://example.com/secret')).toBe(`http://${address.host}`)
  expect(await findRoute('https://a.corp')).toBe('direct')
  expect(await (await fetch(site)).text()).toBe(answer)
  await expect(fetch('http://example.com')).rejects.toMatchObject({
    cause: { message: 'Proxy Authentication Required (407)' },
  })
  proxy.close()
})

it('leaves a script that never comes back, and the thread is free meanwhile', async () => {
  answer = 'function FindProxyForURL() { for (;;); }'
  const script = new ProxyScript(site)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const ways = ['http://a.example', 'http://b.example'].map((address) => script.find(address))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await Promise.all([...ways, script.find('http://c.example')])).toEqual([
    'direct',
    'direct',
    'direct',
  ])
  script.dispose()
})

it.each(['null', '1'])('goes directly when a script answers %s', async (value) => {
  answer = `function FindProxyForURL() { return ${value} }`
  const script = new ProxyScript(site)
  expect(await script.find('http://a.example')).toBe('direct')
  script.dispose()
})
