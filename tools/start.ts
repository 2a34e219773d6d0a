import { spawnSync } from 'node:child_process'
import { readdirSync, statSync } from 'node:fs'
import path from 'node:path'

import { requireBrowser } from './requireBrowser.ts'

const root = path.resolve(import.meta.dirname, '..')
const SOURCES = ['bridge', 'main', 'renderer', 'runtime', 'shared', 'package-lock.json']
const BUILT = ['dist/main/index.js', 'dist/bridge/index.js', 'dist/renderer/windows/main/index.html']

/** What `npm start` runs: builds when something changed, then becomes the program itself. */
requireBrowser()
if (isOutdated()) build()
process.env.NODE_ENV = 'production'
await import(path.join(root, 'dist/main/index.js'))

function isOutdated(): boolean {
  const built = Math.min(...BUILT.map(changedAt))
  return SOURCES.some((source) => newestIn(source) > built)
}

/** Folders count as well: a deleted file leaves its mark only there. */
function newestIn(source: string): number {
  const own = changedAt(source)
  if (!path.extname(source)) {
    const inside = readdirSync(path.join(root, source), { recursive: true }) as string[]
    return Math.max(own, ...inside.map((name) => changedAt(path.join(source, name))))
  }
  return own
}

function changedAt(file: string): number {
  return statSync(path.join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0
}

/** In a process of its own, whose memory goes with it. */
function build(): void {
  console.error('Building Vorelith …')
  const { status } = spawnSync(process.execPath, ['tools/build.ts'], { cwd: root, stdio: 'inherit' })
  if (status !== 0) process.exit(status ?? 1)
}
