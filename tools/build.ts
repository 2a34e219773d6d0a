import { mkdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { build } from 'vite'

const dist = path.resolve(import.meta.dirname, '../dist')
const MOST_AT_START = 1_400_000

/** Builds what `npm start` runs: the pages, the bridge, the main process and what runs beside it, all at once. */
export async function buildAll(): Promise<void> {
  const work = path.join(dist, `building-${process.pid}`)
  const parts = {
    renderer: 'vite.config.ts',
    bridge: 'vite.bridge.config.ts',
    main: 'vite.main.config.ts',
    scripts: 'vite.scripts.config.ts',
  }
  try {
    await Promise.all(
      Object.entries(parts).map(([name, configFile]) =>
        build({ configFile, logLevel: 'error', build: { outDir: path.join(work, name) } }),
      ),
    )
    refuseHeavyStart(path.join(work, 'renderer'))
    // A program that starts meanwhile finds the old build or the new one, never half of it.
    mkdirSync(path.join(work, 'old'))
    for (const name of Object.keys(parts))
      await replace(path.join(dist, name), path.join(work, name), path.join(work, 'old', name))
  } finally {
    rmSync(work, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** One import can bring a whole library into what every window loads at its start, and nobody would notice. */
function refuseHeavyStart(pages: string): void {
  const page = readFileSync(path.join(pages, 'windows/main/index.html'), 'utf8')
  const scripts = [...page.matchAll(/assets\/[^"]+\.js/g)].map(([file]) => path.join(pages, file))
  const size = scripts.reduce((sum, file) => sum + statSync(file).size, 0)
  if (size <= MOST_AT_START) return
  const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`
  throw new Error(
    `The main window loads ${megabytes(size)} of scripts at its start, at most ${megabytes(MOST_AT_START)}: ` +
      'load what it needs later by `import()`.',
  )
}

async function replace(target: string, built: string, old: string): Promise<void> {
  try {
    await move(target, old)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error // The first build has nothing to replace.
  }
  await move(built, target)
}

/** Virus scanners on Windows look into new files, and meanwhile their folder can't be moved. */
async function move(from: string, to: string): Promise<void> {
  for (const giveUpAt = Date.now() + 20_000; ; await delay(50)) {
    try {
      return renameSync(from, to)
    } catch (error) {
      const isHeld = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (process.platform !== 'win32' || !isHeld || Date.now() > giveUpAt) throw error
    }
  }
}

if (import.meta.main) await buildAll()
