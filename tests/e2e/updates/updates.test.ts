import { generateKeyPairSync } from 'node:crypto'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { chromium, type Page } from 'playwright-core'
import { create } from 'tar'
import { expect, it, onTestFinished } from 'vitest'

import { askDataApi } from '@tests/support/askDataApi'
import { askRoute } from '@tests/support/askRoute'
import { isAlive, lastProcess, removeProfile, type StartedApp, startApp } from '@tests/support/startApp'

import { publicKeyOf, writeFeeds } from '../../../tools/package/feed'
import { putModule, putProgram, type UpdateSource } from '../../../tools/package/putTogether'

/** An installed program without its large modules, and a server that offers more versions. */
async function install(version: string) {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-installed-'))
  const { privateKey } = generateKeyPairSync('ed25519')
  const served = path.join(folder, 'served')
  mkdirSync(served)
  const server = http.createServer(({ url }, response) => {
    response.end(readFileSync(path.join(served, url!)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const updates = { feed: `http://127.0.0.1:${port}`, publicKey: publicKeyOf(privateKey) }
  const installed = path.join(folder, 'Vorelith')
  const starter = path.join(installed, 'vorelith')
  putVersion(path.join(installed, 'versions', version), version, updates)
  writeFileSync(path.join(installed, 'current'), version)
  cpSync('tools/package/starters/vorelith', starter)

  const offer = async (next: string, change: (version: string) => void = () => {}) => {
    const staging = path.join(folder, next)
    const content = path.join(staging, 'Vorelith/versions', next)
    putVersion(content, next, updates)
    change(content)
    const archive = path.join(served, `${next}.tar.zst`)
    await create({ file: archive, cwd: staging, zstd: true }, ['Vorelith'])
    await writeFeeds({ version: next, system: `linux-${process.arch}`, archive }, privateKey)
  }
  const stop = async () => {
    server.close()
    await removeProfile(folder)
  }
  return { folder, starter, offer, stop }
}

function putVersion(folder: string, version: string, updates: UpdateSource): void {
  putProgram(folder, {
    version,
    updates,
    settings: { SIGN_IN_REGISTRATIONS: '{"silicon":{"clientId":"mine"}}' },
  })
  putModule(folder, 'better-sqlite3', ['lib', 'prebuilds'])
  writeFileSync(path.join(folder, 'node'), `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o755 })
}

/** The main window of the version that runs then, in whichever process. */
async function pageOf(app: StartedApp, version: string): Promise<Page> {
  for (const end = Date.now() + 90_000; Date.now() < end; await delay(100)) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${app.debugPort}`).catch(() => undefined)
    const pages = browser?.contexts().flatMap((context) => context.pages()) ?? []
    for (const page of pages.filter((candidate) => candidate.url().includes('/windows/main/'))) {
      const info = await askRoute(page, 'app.get_info').catch(() => undefined)
      if (info?.version === version) return page
    }
    await browser?.close()
  }
  throw new Error(`Version ${version} doesn't run:\n${app.log()}`)
}

/** Takes the version that is offered, as a press on "Restart and update" does. */
async function update(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const { ipcApi } = window.api
    const arrived = new Promise<void>((resolve, reject) => {
      ipcApi.on('app.updater.downloaded', () => resolve())
      ipcApi.on('app.updater.error', ({ message }) => reject(new Error(message)))
    })
    await Promise.all([ipcApi.request('app.updater.check'), arrived])
  })
  await askRoute(page, 'app.updater.quit_and_install')
}

const topicNames = async (page: Page) =>
  (await askDataApi<{ items: { name: string }[] }>(page, 'GET', '/topics')).items.map(({ name }) => name)

/** Changes the database, and then can't go on. */
function breakMigration(version: string): void {
  const folder = path.join(version, 'migrations')
  const file = path.join(folder, 'meta/_journal.json')
  const journal = JSON.parse(readFileSync(file, 'utf8')) as { entries: { when: number; tag: string }[] }
  const { when } = journal.entries.at(-1)!
  journal.entries.push({ when: when + 1, tag: 'good' }, { when: when + 2, tag: 'broken' })
  writeFileSync(file, JSON.stringify(journal))
  writeFileSync(path.join(folder, 'good.sql'), 'DROP TABLE topic')
  writeFileSync(path.join(folder, 'broken.sql'), 'This is not SQL')
}

it.runIf(process.platform === 'linux')(
  'updates an installed program, and has the old one back with its data when the new one does not start',
  async () => {
    const { folder, starter, offer, stop } = await install('1.0.0')
    onTestFinished(stop)
    await offer('1.0.1')
    const app = await startApp({ folder, starter })
    onTestFinished(async () => {
      const pid = lastProcess(app)
      if (isAlive(pid)) process.kill(pid, 'SIGTERM')
      while (isAlive(pid)) await delay(50)
    })
    await askDataApi(app.page, 'POST', '/topics', { name: 'Travels' })
    const silicon = { providerId: 'silicon', language: 'en-US' }
    expect(await askRoute(app.page, 'oauth.get_account_pages', silicon)).toHaveProperty('signIn')
    await update(app.page)

    const updated = await pageOf(app, '1.0.1')
    expect(await topicNames(updated)).toContain('Travels')
    const [old, fresh] = ['1.0.0', '1.0.1'].map((version) => {
      const prebuild = `node_modules/better-sqlite3/prebuilds/linux-${process.arch}.node`
      return statSync(path.join(folder, 'Vorelith/versions', version, prebuild)).ino
    })
    expect(fresh).toBe(old) // The disk holds large files once.
    await offer('1.0.2', breakMigration)
    await askDataApi(updated, 'POST', '/topics', { name: 'Recipes' })
    await update(updated)

    await expect.poll(app.log).toContain('Vorelith 1.0.2 starts')
    const back = await pageOf(app, '1.0.1')
    expect(await topicNames(back)).toEqual(expect.arrayContaining(['Travels', 'Recipes']))
    expect(await askRoute(back, 'app.updater.check')).toMatchObject({ updateInfo: null })
  },
)
