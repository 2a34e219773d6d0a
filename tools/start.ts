import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'

import { endWithNpm } from './endWithNpm.ts'

const root = path.resolve(import.meta.dirname, '..')
const program = new URL('../dist/main/program.js', import.meta.url)

const BUILT = [
  'dist/main/program.js',
  'dist/scripts/services/network/printMissingCertificates.js',
  'dist/bridge/index.js',
  'dist/renderer/windows/main/index.html',
]
const SETTINGS = ['vite.config.ts', 'vite.bridge.config.ts', 'vite.main.config.ts', 'vite.scripts.config.ts']
const SOURCES = ['bridge', 'main', 'renderer', 'runtime', 'shared', 'package-lock.json', ...SETTINGS]

/** What `npm start` runs: builds when something changed, then becomes the program itself. */
endWithNpm()
requireDisplay()
process.env.NODE_ENV = 'production'
const outdated = isOutdated()
// Most starts find nothing new, and then the program is loaded when that is known.
let loaded = load(program.href)
if (await outdated) {
  await bringBrowser() // Before a long build, after which it would be missing all the same.
  await leaveRunningProgram()
  await build()
  loaded = load(`${program.href}?built`)
}
const { findBrowser, run } = await loaded
if (!findBrowser()) await bringBrowser()
await run()

interface Program {
  findBrowser(): string | null
  run(): Promise<void>
  /** Builds of older sources lack it. */
  handOver?(): Promise<boolean>
}

/** Loaded only where it is needed: most starts are to be fast. */
async function bringBrowser(): Promise<void> {
  const { requireBrowser } = await import('./requireBrowser.ts')
  requireBrowser()
}

function load(address: string): Promise<Program> {
  const loading = import(address) as Promise<Program>
  loading.catch(() => {}) // Whoever needs it waits for it: an old build may be broken, or there is none.
  return loading
}

function requireDisplay(): void {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || process.argv.includes('--headless'))
    return
  console.error(
    'Vorelith needs a desktop to show its windows, and neither DISPLAY nor WAYLAND_DISPLAY names one. Without a desktop, start it with: npm start -- --headless',
  )
  process.exit(1)
}

/** Folders count as well: a deleted file leaves its mark only there. */
async function isOutdated(): Promise<boolean> {
  const times = BUILT.map((file) => changedAt(path.join(root, file)))
  const oldest = Math.min(...times)
  if (oldest === 0) return true
  if (process.platform !== 'win32') {
    // It looks beside us, while we load the program. Small systems lack it.
    const newer = ['-newer', BUILT[times.indexOf(oldest)]!, '!', '-name', '*.test.ts*', '-print']
    const found = await new Promise<string | null>((resolve) => {
      execFile('find', [...SOURCES, ...newer], { cwd: root }, (error, text) => resolve(error ? null : text))
    })
    if (found !== null) return found !== ''
  }
  return SOURCES.some((source) => isNewer(path.join(root, source), oldest))
}

function isNewer(place: string, than: number): boolean {
  const found = statSync(place)
  return (
    (found.mtimeMs > than && !/\.test\.tsx?$/.test(place)) ||
    (found.isDirectory() && readdirSync(place).some((name) => isNewer(path.join(place, name), than)))
  )
}

function changedAt(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
}

/** It still loads parts of itself from the build that would make room for the new one. */
async function leaveRunningProgram(): Promise<void> {
  const old = await loaded.catch(() => undefined)
  if (!(await old?.handOver?.())) return
  console.error('Vorelith is running already. End it and start it again to use what has changed since.')
  process.exit()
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
