import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { chromium, type Page } from 'playwright-core'
import { afterEach, beforeEach, expect, it } from 'vitest'

import { askDataApi } from '@tests/support/askDataApi'
import { requestRoute } from '@tests/support/askRoute'
import { freePort } from '@tests/support/freePort'
import {
  hasBrowser,
  isAlive,
  lastProcess,
  removeProfile,
  type StartedApp,
  pressLast,
  startApp,
} from '@tests/support/startApp'

let folder: string
let userData: string
let port: number
let app: StartedApp

beforeEach(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-data-'))
  userData = path.join(
    folder,
    process.platform === 'darwin' ? 'Library/Application Support' : '.config',
    'zentri-studio',
  )
  port = await freePort()
})
afterEach(async () => {
  const pid = lastProcess(app)
  if (isAlive(pid)) process.kill(pid, 'SIGTERM')
  while (isAlive(pid)) await delay(50)
  await removeProfile(folder)
})

/** A start that uses the data of the installation; those that it makes of itself have the same port. */
async function start(env?: Record<string, string>): Promise<void> {
  const args = ['--user-data-dir=', `--debug-port=${port}`]
  app = await startApp({ folder, args, env, waitForWindow: false })
}

/** The window that is open now, or soon, in whichever process. */
async function windowOf(name: string): Promise<Page> {
  for (const end = Date.now() + 60_000; Date.now() < end; await delay(50)) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined)
    const pages = browser?.contexts().flatMap((context) => context.pages()) ?? []
    const page = pages.find((candidate) => candidate.url().includes(`/windows/${name}/`))
    if (page) return page
    await browser?.close()
  }
  throw new Error(`No window "${name}":\n${app.log()}`)
}

async function topicNames(page: Page): Promise<string[]> {
  const { items } = await askDataApi<{ items: { name: string }[] }>(page, 'GET', '/topics')
  return items.map(({ name }) => name)
}

const addTopic = (page: Page, name: string) => askDataApi(page, 'POST', '/topics', { name })

/** Strikes a program that copies the model as a loss of power would, however fast the copy is. */
const strikeInCopy = `
import fs from 'node:fs/promises'
import { syncBuiltinESMExports } from 'node:module'
const { open } = fs
fs.open = async (file, flags, mode) => {
  const opened = await open(file, flags, mode)
  if (flags === 'wx' && String(file).endsWith('model.bin')) process.kill(process.pid, 'SIGKILL')
  return opened
}
syncBuiltinESMExports()`

it('moves a profile, also when it is killed on the way, and leaves the old folder as it was', async () => {
  await start({ NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(strikeInCopy)}` })
  const main = await windowOf('main')
  await addTopic(main, 'Travels')
  mkdirSync(path.join(userData, 'Models/embedding'), { recursive: true })
  const model = path.join(userData, 'Models/embedding/model.bin')
  writeFileSync(model, Buffer.alloc(3 * 1024 * 1024, 'model'))
  const target = path.join(folder, 'disk/Vorelith')
  mkdirSync(target, { recursive: true })

  expect(
    await requestRoute(main, 'app.user_data_relocation.request', { path: userData, copy: true }),
  ).toMatchObject({
    ok: false,
    error: { code: 'same_path' },
  })
  requestRoute(main, 'app.user_data_relocation.request', { path: target, copy: true }).catch(() => {}) // It ends the page.
  while (readdirSync(path.dirname(target)).length === 1) await delay(50) // The copy begins beside the target.
  while (hasBrowser(folder)) await delay(50)

  await start()
  const relocation = await windowOf('relocation')
  await pressLast(relocation.getByRole('button', { name: 'Restart now' }))
  expect(await topicNames(await windowOf('main'))).toContain('Travels')
  expect(readdirSync(path.dirname(target))).toEqual(['Vorelith'])
  expect(readFileSync(path.join(target, 'Models/embedding/model.bin')).equals(readFileSync(model))).toBe(true)
  expect(existsSync(path.join(userData, 'Data/zentri-studio.sqlite'))).toBe(true)
})

it('forgets everything after a reset but the files that it did not make', async () => {
  await start({ DIALOG_ANSWERS: '[0, 1]' })
  const main = await windowOf('main')
  await addTopic(main, 'Travels')
  await main.evaluate(() => localStorage.setItem('draft', 'secret'))
  writeFileSync(path.join(userData, 'photo.jpg'), 'photo')

  expect(await requestRoute(main, 'app.data_reset.request')).toEqual({ ok: true }) // Declined.
  expect(await topicNames(main)).toContain('Travels')
  const before = lastProcess(app)
  requestRoute(main, 'app.data_reset.request').catch(() => {}) // It ends the page.
  while (lastProcess(app) === before) await delay(50)

  const fresh = await windowOf('main')
  expect(await topicNames(fresh)).not.toContain('Travels')
  expect(await fresh.evaluate(() => localStorage.getItem('draft'))).toBeNull()
  expect(readFileSync(path.join(userData, 'photo.jpg'), 'utf8')).toBe('photo')
  expect(app.log()).toContain('Data reset complete')
})
