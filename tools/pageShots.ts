/**
 * Pictures of every page of the built program, to see how it looks in a language, a theme or a size.
 *
 *   npx node tools/pageShots.ts FOLDER [--profile DIR] [--language de-DE] [--theme dark] [--size 900x600] [--pages /app/chat,/settings/chat]
 *
 * `npx node tools/fillProfile.ts DIR` makes a profile with something of everything in it.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { parseArgs } from 'node:util'

import { startHeadless } from './headless.ts'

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
const { page, stop } = await startHeadless({ userData: data, home, port: values.port })
try {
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
  await stop()
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
}
