/**
 * Pictures of every page of the built program, to see how it looks in a language, a theme or a size.
 *
 *   npx node tools/pageShots.ts FOLDER [--profile DIR] [--language de-DE] [--theme dark] [--size 900x600] [--pages /app/chat,/settings/chat]
 *
 * `npx node tools/seedProfile.ts` makes a profile with something in it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { parseArgs } from 'node:util'

import { chromium, type Page } from 'playwright-core'

const root = path.resolve(import.meta.dirname, '..')
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    profile: { type: 'string' },
    language: { type: 'string', default: 'en-US' },
    theme: { type: 'string', default: 'light' },
    size: { type: 'string', default: '1200x800' },
    pages: { type: 'string' },
    port: { type: 'string', default: '9399' },
  },
})
const folder = path.resolve(positionals[0] ?? path.join(os.tmpdir(), 'vorelith-pages'))

/** As the lists of pages name them. */
const pathsIn = (file: string): string[] =>
  Array.from(
    readFileSync(path.join(root, file), 'utf8').matchAll(/path: '(\/[^']+)'/g),
    ([, found]) => found!,
  )

const pages = values.pages?.split(',') ?? [
  ...pathsIn('renderer/windows/main/pages.ts'),
  ...pathsIn('renderer/pages/settings/settingsPages.ts'),
]

const home = mkdtempSync(path.join(os.tmpdir(), 'vorelith-shots-'))
const data = path.join(home, 'data')
if (values.profile) cpSync(values.profile, data, { recursive: true })
const program = spawn(
  process.execPath,
  ['dist/main/index.js', '--headless', `--user-data-dir=${data}`, `--debug-port=${values.port}`],
  { cwd: root, stdio: 'ignore', env: { ...process.env, HOME: home, NODE_ENV: 'production' } },
)
try {
  const page = await findMainPage()
  const [width, height] = values.size.split('x').map(Number) as [number, number]
  await page.setViewportSize({ width, height })
  await page.evaluate((choice) => window.api.preference.setMultiple(choice), {
    'app.language': values.language,
    'ui.theme_mode': values.theme,
    'app.onboarding.provider_setup.status': 'completed',
  } as never)
  // The first page asks for a service until it knows that there is one.
  await page.reload()
  await page.waitForSelector('#root [role=tablist]')
  mkdirSync(folder, { recursive: true })
  for (const address of pages) {
    await page.evaluate((target) => {
      const detail = { path: target }
      window.dispatchEvent(new CustomEvent('zentri:open-main-route', { detail, cancelable: true }))
    }, address)
    await delay(1500) // Pages load what they show; nobody says when all is there.
    await page.screenshot({ path: path.join(folder, `${address.slice(1).replaceAll('/', '-')}.png`) })
  }
  console.log(`${pages.length} pictures in ${folder}`)
} finally {
  program.kill('SIGTERM')
  if (program.exitCode === null) await once(program, 'exit')
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}

async function findMainPage(): Promise<Page> {
  for (let tries = 0; ; tries += 1) {
    try {
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${values.port}`)
      const found = browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((page) => page.url().includes('/windows/main/'))
      if (found) {
        await found.waitForFunction(() => document.querySelector('#root button') !== null)
        return found
      }
      await browser.close()
    } catch (error) {
      if (tries > 120) throw error
    }
    await delay(500)
  }
}
