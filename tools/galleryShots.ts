/**
 * Pictures of the component gallery, in both themes, and an accessibility check of each page.
 *
 *   node tools/galleryShots.ts [section …] [--out folder]
 *
 * Every section gives one picture, and one more for each element marked `data-shot`, pressed and open.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { parseArgs } from 'node:util'

import { chromium, type Page } from 'playwright-core'
import { createServer } from 'vite'

import { findBrowser } from '../runtime/browser/findBrowser.ts'

const { values, positionals } = parseArgs({ allowPositionals: true, options: { out: { type: 'string' } } })
const folder = path.resolve(values.out ?? path.join(tmpdir(), 'vorelith-gallery'))
const axeSource = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

interface Finding {
  id: string
  impact: string
  help: string
  nodes: string[]
}

async function findings(page: Page): Promise<Finding[]> {
  return page.evaluate(async () => {
    const { axe } = globalThis as unknown as { axe: typeof import('axe-core') }
    // An open menu hides the rest of the page from readers and keeps the focus; this rule sees the former only.
    const rules = { 'aria-hidden-focus': { enabled: false } }
    const { violations } = await axe.run(document, { resultTypes: ['violations'], rules })
    return violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .map(({ id, impact, help, nodes }) => ({
        id,
        impact: impact!,
        help,
        nodes: nodes.map((node) => `${node.html.slice(0, 160)}\n      ${node.any[0]?.message ?? ''}`),
      }))
  })
}

async function report(page: Page, where: string): Promise<number> {
  const found = await findings(page)
  for (const { id, impact, help, nodes } of found) {
    console.log(`${where}: ${impact}: ${id}: ${help}\n    ${nodes.join('\n    ')}`)
  }
  return found.length
}

async function shootOpen(page: Page, theme: string): Promise<number> {
  let found = 0
  for (const trigger of await page.locator('[data-shot]').all()) {
    const name = await trigger.getAttribute('data-shot')
    const section = await trigger.evaluate((element) => element.closest('[data-section]')?.id ?? '')
    if (positionals.length > 0 && !positionals.includes(section)) continue
    await trigger.evaluate((element) => element.scrollIntoView({ block: 'center' }))
    const way = await trigger.getAttribute('data-shot-by')
    const box = (await trigger.boundingBox())!
    // At its end, because a field may begin with chips that can be removed.
    const position = way ? undefined : { x: box.width - 16, y: box.height / 2 }
    if (way === 'hover') await trigger.hover()
    else await trigger.click({ button: way === 'contextmenu' ? 'right' : 'left', position })
    await page.waitForTimeout(450)
    await page.screenshot({ path: path.join(folder, `${section}-${name}-${theme}.png`) })
    found += await report(page, `${section} ${name}, ${theme}`)
    await page.keyboard.press('Escape')
    await page.mouse.move(0, 0)
    await page.waitForTimeout(300)
  }
  return found
}

const server = await createServer({ server: { port: 0 }, logLevel: 'warn' })
await server.listen()
const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
let serious = 0
try {
  mkdirSync(folder, { recursive: true })
  const address = `${server.resolvedUrls!.local[0]}windows/gallery/index.html`
  for (const theme of ['light', 'dark']) {
    const page = await browser.newPage({ deviceScaleFactor: 2 })
    page.on('pageerror', (error) => console.log(`page error: ${error.stack}`))
    page.on('console', (line) => {
      if (line.type() === 'error' || line.type() === 'warning') console.log(`console: ${line.text()}`)
    })
    await page.goto(`${address}?theme=${theme}`)
    await page.waitForSelector('[data-section]')
    await page.evaluate(axeSource)
    serious += await report(page, theme)
    await page.setViewportSize({ width: 1180, height: 1600 })
    for (const section of await page.locator('[data-section]').all()) {
      const id = await section.getAttribute('id')
      if (positionals.length > 0 && !positionals.includes(id!)) continue
      await section.screenshot({ path: path.join(folder, `${id}-${theme}.png`), animations: 'disabled' })
    }
    await page.setViewportSize({ width: 1180, height: 820 })
    serious += await shootOpen(page, theme)
    await page.close()
  }
} finally {
  await browser.close()
  await server.close()
}
console.log(`${folder}: ${serious === 0 ? 'nothing serious found' : `${serious} serious findings`}`)
process.exitCode = serious === 0 ? 0 : 1
