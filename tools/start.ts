import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import path from 'node:path'
import { Worker } from 'node:worker_threads'

import { endWithNpm } from './endWithNpm.ts'
import { requireBrowser } from './requireBrowser.ts'

const root = path.resolve(import.meta.dirname, '..')
const program = new URL('../dist/main/program.js', import.meta.url)

/** What `npm start` runs: builds when something changed, then becomes the program itself. */
endWithNpm()
requireBrowser()
process.env.NODE_ENV = 'production'
const outdated = isOutdated()
// Most starts find nothing new, and then the program is loaded when that is known.
let loaded = load(program.href)
if (await outdated) {
  await build()
  loaded = load(`${program.href}?built`)
}
await (await loaded).run()

interface Program {
  run(): Promise<void>
}

function load(address: string): Promise<Program> {
  const loading = import(address) as Promise<Program>
  loading.catch(() => {}) // Whoever needs it waits for it: an old build may be broken, or there is none.
  return loading
}

async function isOutdated(): Promise<boolean> {
  const looking = new Worker(new URL('lookForChanges.js', import.meta.url))
  const [answer] = (await once(looking, 'message')) as [boolean]
  return answer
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
