import { mkdirSync, renameSync, rmSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { build } from 'vite'

const dist = path.resolve(import.meta.dirname, '../dist')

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
    // A program that starts meanwhile finds the old build or the new one, never half of it.
    mkdirSync(path.join(work, 'old'))
    for (const name of Object.keys(parts))
      await replace(path.join(dist, name), path.join(work, name), path.join(work, 'old', name))
  } finally {
    rmSync(work, { recursive: true, force: true, maxRetries: 5 })
  }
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
