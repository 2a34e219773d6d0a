import http from 'node:http'
import type { AddressInfo } from 'node:net'

import { beforeAll, expect, it } from 'vitest'

import { failures, openWindow, soon, startRuntime } from '../fixtures/runtime'
import { app } from '../index'

const site = http.createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html')
  if (request.url === '/set') response.setHeader('Set-Cookie', 'user=agent; Max-Age=1000')
  response.end(`<title>Cookie</title><h1>${request.headers.cookie ?? 'none'}</h1><button>Go on</button>`)
})
let address: string

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const endRuntime = await startRuntime()
  return async () => {
    await endRuntime()
    site.close()
    expect(failures).toEqual([])
  }
})

const COOKIE = `document.querySelector('h1').textContent`

it('has a storage of its own, which lasts unless it is private', async () => {
  const visit = async (isPrivate: boolean) => {
    const browser = await app.openTabBrowser({ partition: 'agent', isPrivate })
    const tab = await browser.openTab()
    await tab.load(address)
    const before = await tab.evaluate(COOKIE)
    await tab.load(`${address}/set`)
    await tab.load(address)
    const after = await tab.evaluate(COOKIE)
    await browser.close()
    return [before, after]
  }
  expect(await visit(true)).toEqual(['none', 'user=agent'])
  expect(await visit(false)).toEqual(['none', 'user=agent'])
  expect(await visit(false)).toEqual(['user=agent', 'user=agent'])

  const { page } = await openWindow()
  await page.loadURL(address)
  expect(await page.executeScript(COOKIE)).toBe('none')
})

it('shows what its tabs hold, and takes in those that pages open', async () => {
  const browser = await app.openTabBrowser({ partition: 'agent' })
  const tab = await browser.openTab()
  await tab.load(address)
  const tree = await tab.readAccessibleTree()
  expect(tree.find(({ role }) => role === 'button')).toMatchObject({ name: 'Go on' })
  expect((await tab.captureScreenshot()).subarray(1, 4).toString()).toBe('PNG')
  expect((await tab.printToPdf()).subarray(0, 4).toString()).toBe('%PDF')
  await expect(tab.evaluate('nothing.at.all')).rejects.toThrow('nothing is not defined')

  await tab.evaluate(`void open('${address}/next')`)
  await soon(() => expect(browser.tabs.map(({ url }) => url)).toEqual([`${address}/`, `${address}/next`]))
  const closed = new Promise<void>((resolve) => browser.on('closed', resolve))
  for (const each of browser.tabs) await each.close()
  await closed
})

it('reaches nothing of this computer when it is to stay in the public internet', async () => {
  const browser = await app.openTabBrowser({ partition: 'agent', isPublicOnly: true })
  const tab = await browser.openTab()
  const secure = address.replace('http:', 'https:').replace('127.0.0.1', 'localhost')
  for (const url of [address, secure]) await expect(tab.load(url)).rejects.toThrow('Navigation failed')
  await browser.close()
})
