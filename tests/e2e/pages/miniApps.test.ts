import http from 'node:http'
import type { AddressInfo } from 'node:net'

import type { Page } from 'playwright-core'
import { expect, it, vi } from 'vitest'

import { startModelServer } from '@tests/modelServer'
import { closeServer } from '@tests/support/closeServer'
import { startApp } from '@tests/support/startApp'

import { connectService, takeModels } from '../conversation/page'

/** Knows who has signed in, and counts as long as it runs. */
async function startSite() {
  let visits = 0
  const server = http.createServer((request, response) => {
    visits += 1
    response.setHeader('Content-Type', 'text/html')
    if (request.url === '/login') {
      const until = new Date(Date.now() + 3_600_000).toUTCString()
      response.setHeader('Set-Cookie', `login=yes; HttpOnly; SameSite=Lax; Expires=${until}`)
    }
    const who = request.headers.cookie?.includes('login=yes') ? 'a member' : 'a guest'
    response.end(`<title>Site</title><h1>You are ${who}</h1><p>This is ${request.url}</p><p>Needle in a haystack</p><output>0</output>
      <a href="/login">Sign in</a><a href="/next">Next page</a>
      <script>setInterval(() => document.querySelector('output').textContent++, 20)</script>`)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    visits: () => visits,
    [Symbol.asyncDispose]: () => closeServer(server),
  }
}

const site = (page: Page) => page.frameLocator('iframe:visible')

async function addApp(page: Page, name: string, url: string) {
  await page.getByRole('button', { name: 'Add app' }).click()
  await page.getByLabel('Name').fill(name)
  await page.getByLabel('Address').fill(url)
  await page.getByRole('button', { name: 'Save' }).click()
}

it('keeps a site at work beside the chats, with its login', async () => {
  await using server = await startModelServer()
  await using web = await startSite()
  const first = await startApp()
  const { page } = first
  await connectService(page, server)
  await takeModels(page)
  await page.getByRole('button', { name: 'Apps' }).first().click()
  await addApp(page, 'Garden', web.url)
  await page.getByRole('button', { name: 'Garden' }).click()
  await site(page).getByText('You are a guest').waitFor()
  await site(page).getByText('Sign in').click()
  await site(page).getByText('You are a guest').waitFor()
  await site(page).getByText('Next page').click()
  await site(page).getByText('You are a member').waitFor()
  await page.keyboard.press('Control+f')
  await page.getByLabel('Find in page').fill('needle')
  await page.getByText('1 of 1').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Back' }).click()
  await vi.waitFor(async () =>
    expect(await page.getByRole('button', { name: 'Next' }).isEnabled()).toBe(true),
  )

  const counter = site(page).getByRole('status')
  const before = Number(await counter.innerText())
  for (let turn = 0; turn < 10; turn++) {
    await page.getByRole('tab', { name: 'Apps' }).click()
    await page.getByRole('tab', { name: 'Garden' }).click()
  }
  expect(Number(await counter.innerText())).toBeGreaterThan(before)
  expect(web.visits()).toBe(4)
  await first.quit()

  await using second = await startApp({ folder: first.folder })
  await site(second.page).getByText('You are a member').waitFor()

  await second.page.getByRole('tab', { name: 'Apps' }).click()
  await second.page.getByRole('button', { name: 'Garden' }).click({ button: 'right' })
  await second.page.getByRole('menuitem', { name: 'Edit' }).click()
  await second.page.getByLabel('Address').fill(`${web.url}moved`)
  await second.page.getByRole('button', { name: 'Save' }).click()
  await second.page.getByRole('button', { name: 'Garden' }).click()
  await site(second.page).getByText('This is /moved').waitFor()
})
