import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'

import { endWithNpm } from './endWithNpm.ts'
import { requireBrowser } from './requireBrowser.ts'

const root = path.resolve(import.meta.dirname, '..')
const program = new URL('../dist/main/index.js', import.meta.url)

/** What `npm start` runs: builds when something changed, then becomes the program itself. */
endWithNpm()
requireBrowser()
requireDisplay()
if (isOutdated()) await build()
process.env.NODE_ENV = 'production'
await import(program.href)

function requireDisplay(): void {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || process.argv.includes('--headless'))
    return
  console.error(
    'Vorelith needs a desktop to show its windows, and neither DISPLAY nor WAYLAND_DISPLAY names one. Without a desktop, start it with: npm start -- --headless',
  )
  process.exit(1)
}

function isOutdated(): boolean {
  const built = [
    'dist/main/index.js',
    'dist/scripts/services/network/printMissingCertificates.js',
    'dist/bridge/index.js',
    'dist/renderer/windows/main/index.html',
  ]
  const oldest = Math.min(...built.map((file) => changedAt(path.join(root, file))))
  const settings = [
    'vite.config.ts',
    'vite.bridge.config.ts',
    'vite.main.config.ts',
    'vite.scripts.config.ts',
    'package-lock.json',
  ]
  return (
    settings.some((file) => changedAt(path.join(root, file)) > oldest) ||
    ['bridge', 'main', 'renderer', 'runtime', 'shared'].some((folder) =>
      hasNewer(path.join(root, folder), oldest),
    )
  )
}

/** Folders count as well: a deleted file leaves its mark only there. Every start waits for this walk. */
function hasNewer(folder: string, than: number): boolean {
  return (
    changedAt(folder) > than ||
    readdirSync(folder, { withFileTypes: true }).some((entry) => {
      const inside = `${folder}/${entry.name}` // `path.join` would be half of it.
      if (entry.isDirectory()) return hasNewer(inside, than)
      return !/\.test\.tsx?$/.test(entry.name) && changedAt(inside) > than
    })
  )
}

function changedAt(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
}

/** In a process of its own, whose memory goes with it. */
async function build(): Promise<void> {
  console.error('Building Vorelith …')
  const signals: NodeJS.Signals[] = ['SIGINT', 'SIGTERM', 'SIGHUP']
  // Started at login, Windows would open a console for it.
  const options = { cwd: root, stdio: 'inherit', windowsHide: true } as const
  const builder = spawn(process.execPath, ['tools/build.ts'], options)
  let isUnwanted = false
  const stop = () => {
    isUnwanted = true
    builder.kill()
  }
  for (const signal of signals) process.on(signal, stop)
  const [code, endedBy] = (await once(builder, 'exit')) as [number | null, NodeJS.Signals | null]
  // What a builder that was ended could not tidy up itself.
  rmSync(path.join(root, `dist/building-${builder.pid}`), { recursive: true, force: true, maxRetries: 5 })
  // Ctrl+C reaches both of us, the builder perhaps first.
  if (isUnwanted || signals.some((signal) => signal === endedBy)) process.exit()
  if (code !== 0) process.exit(code ?? 1)
  for (const signal of signals) process.off(signal, stop)
}
