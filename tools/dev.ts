import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'

import { build, createServer, type Rolldown } from 'vite'

import { endWithNpm } from './endWithNpm.ts'
import { requireBrowser } from './requireBrowser.ts'

/**
 * What `npm run dev` runs: live pages, and the program itself, which starts anew whenever the main process or
 * the bridge has changed. Arguments go to the program. Closing its last window ends everything.
 */
endWithNpm()
requireBrowser()
process.env.NODE_ENV = 'development'

const pages = await createServer({ configFile: 'vite.config.ts', server: { host: '127.0.0.1' } })
await pages.listen()
process.env.ZS_DEV_SERVER_URL = pages.resolvedUrls!.local[0]
console.log(`Every component: ${process.env.ZS_DEV_SERVER_URL}windows/gallery/`)

let program: ChildProcess | undefined
let starting = Promise.resolve()

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.on(signal, () => {
    if (!isRunning(program)) process.exit()
    // Windows has sent Ctrl+C to the program as well, and would kill it at once for a signal from here.
    if (process.platform !== 'win32') program.kill('SIGTERM')
  })
}
await Promise.all(['vite.bridge.config.ts', 'vite.scripts.config.ts', 'vite.main.config.ts'].map(watch))
start()

/** Resolves when the first build stands; each later one starts the program anew. */
async function watch(configFile: string): Promise<void> {
  const watcher = (await build({
    configFile,
    logLevel: 'warn',
    build: { watch: {} },
  })) as Rolldown.RolldownWatcher
  const first = Promise.withResolvers<void>()
  let isFirst = true
  watcher.on('event', (event) => {
    if (event.code === 'ERROR') console.error(event.error)
    if (event.code !== 'END') return
    if (!isFirst) start()
    isFirst = false
    first.resolve()
  })
  await first.promise
}

function start(): void {
  starting = starting.then(async () => {
    const old = program
    program = undefined
    if (isRunning(old)) {
      console.log('Something changed: starting anew …')
      old.kill('SIGTERM')
      await once(old, 'exit')
    }
    const next = spawn(process.execPath, ['dist/main/index.js', ...process.argv.slice(2)], {
      stdio: 'inherit',
    })
    next.on('exit', (code) => {
      if (program !== next) return
      if (code === 0) process.exit()
      console.error(`The program ended with code ${code}; it starts again when something changes.`)
    })
    program = next
  })
}

function isRunning(child: ChildProcess | undefined): child is ChildProcess {
  return child !== undefined && child.exitCode === null && child.signalCode === null
}
