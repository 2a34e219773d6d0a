import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { type Browser, chromium, type Locator, type Page } from 'playwright-core'

import { freePort } from './freePort'
import { PATIENCE_MS } from './patienceMs'

const PROGRAM = path.resolve(import.meta.dirname, '../../dist/main/index.js')
const START_TIMEOUT = 1.5 * PATIENCE_MS
const STOP_TIMEOUT = PATIENCE_MS / 2

export interface StartOptions {
  /** Of an installed program, in place of the built one; `TEST_STARTER` names one for all tests. */
  starter?: string
  /** The profile of an earlier start, to see what the program remembers. */
  folder?: string
  /** Further arguments of the program. */
  args?: string[]
  env?: Record<string, string>
  /** False: on the display of the environment. */
  headless?: boolean
  /**
   * The window that this start opens, by a part of its address; usually the main one. False: don't wait for any, for
   * starts that are not meant to open one.
   */
  waitForWindow?: string | false
}

/** The built program, running without a display on a profile of its own. */
export interface StartedApp extends AsyncDisposable {
  /** Home and user data lie below it. */
  folder: string
  userData: string
  pid: number
  debugPort: number
  /** The page of the window that it waited for. */
  page: Page
  pages(): Page[]
  /** A page that is open or opens soon, by a part of its address. */
  waitForPage(address: string): Promise<Page>
  /** Addresses and files that the program has handed to the system to open. Linux alone can pretend. */
  openedOutside(): string[]
  /** What the program has printed and logged. */
  log(): string
  /** Nobody reads any more what it prints, as when the terminal is closed from which it was started. */
  closeConsole(): void
  /** Resolves to the exit code when the program ends; null after a signal. */
  ended: Promise<number | null>
  /** Ends the program as the system does at its own end, and answers its exit code. The profile stays. */
  quit(): Promise<number | null>
  /** Ends the main process without warning. The profile stays. */
  kill(): Promise<void>
  /** Ends the program, if it still runs, and removes the profile. */
  stop(): Promise<void>
}

/** Those that run, for whoever ends what a test has left. */
export const runningApps = new Set<StartedApp>()

/**
 *     await using app = await startApp()
 *     await app.page.getByRole('button', { name: 'Send' }).click()
 */
export async function startApp(options: StartOptions = {}): Promise<StartedApp> {
  const {
    args = [],
    env,
    headless = true,
    waitForWindow = '/windows/main/',
    starter = process.env.TEST_STARTER,
  } = options
  const folder = options.folder ?? mkdtempSync(path.join(os.tmpdir(), 'vorelith-e2e-'))
  const userData = path.join(folder, 'userData')
  const outside = pretendToOpen(folder)
  const port = await freePort()
  const program = spawn(
    starter ?? process.execPath,
    [
      ...(starter ? [] : [PROGRAM]),
      ...(headless ? ['--headless'] : []),
      `--user-data-dir=${userData}`,
      `--debug-port=${port}`,
      ...args,
    ],
    { env: { ...withoutOwnFolders(process.env), ...outside.env, HOME: folder, USERPROFILE: folder, ...env } },
  )
  const output = collectOutput(program)
  const ended = new Promise<number | null>((resolve) => program.once('exit', resolve))
  // A test run that dies must not leave programs behind.
  const killAtExit = () => void program.kill('SIGKILL')
  process.once('exit', killAtExit)
  void ended.then(() => process.off('exit', killAtExit))

  const log = () => [...readLogs(folder), output()].join('\n')
  const isRunning = () => program.exitCode === null && program.signalCode === null
  const untilReady = async <T>(
    what: string,
    look: () => Promise<T | undefined> | T | undefined,
  ): Promise<T> => {
    for (const end = Date.now() + START_TIMEOUT; Date.now() < end; await delay(50)) {
      const found = await look()
      if (found) return found
      if (!isRunning()) break
    }
    throw new Error(`${isRunning() ? 'Waited in vain for' : 'The program ended before'} ${what}:\n${log()}`)
  }
  const end = async (signal: NodeJS.Signals): Promise<number | null> => {
    if (isRunning()) program.kill(signal)
    const late = delay(STOP_TIMEOUT, 'late' as const, { ref: false })
    const code = await Promise.race([ended, late])
    if (code !== 'late') return code
    program.kill('SIGKILL')
    throw new Error(`The program did not end after ${signal}:\n${log()}`)
  }

  let browser: Browser | undefined
  const pages = () => browser?.contexts().flatMap((context) => context.pages()) ?? []
  const waitForPage = (address: string) =>
    untilReady(`a page with "${address}" in its address`, () =>
      pages().find((page) => page.url().includes(address)),
    )
  const stop = async () => {
    await browser?.close()
    await end('SIGTERM').finally(() => removeProfile(folder))
  }

  try {
    if (waitForWindow) {
      browser = await untilReady('its DevTools port', () =>
        chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined),
      )
      for (const context of browser.contexts()) {
        context.setDefaultTimeout(PATIENCE_MS)
        // The program answers the dialogs of its pages; without a listener here, Playwright may be there first.
        context.on('dialog', () => {})
      }
    }
    const page = waitForWindow ? await waitForPage(waitForWindow) : undefined
    const app: StartedApp = {
      folder,
      userData,
      pid: program.pid!,
      debugPort: port,
      get page() {
        if (!page) throw new Error('This start did not wait for a window')
        return page
      },
      pages,
      waitForPage,
      openedOutside: outside.list,
      log,
      closeConsole: () => [program.stdout, program.stderr].forEach((stream) => stream?.destroy()),
      ended,
      quit: () => end('SIGTERM'),
      kill: async () => {
        await end('SIGKILL')
      },
      stop,
      [Symbol.asyncDispose]: stop,
    }
    runningApps.add(app)
    void ended.then(() => runningApps.delete(app))
    return app
  } catch (error) {
    await stop().catch(() => {}) // The failure to start says more than the one to stop.
    throw error
  }
}

/** Presses a button that closes its own window, which may be gone before the press is reported. */
export async function pressLast(button: Locator): Promise<void> {
  await button.click().catch((error: Error) => {
    if (!error.message.includes('has been closed')) throw error
  })
}

/** The process that logged its start last; it may be one that the program started itself. */
export const lastProcess = (app: StartedApp): number =>
  Number([...app.log().matchAll(/starts \(process (\d+)/g)].at(-1)?.[1])

export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false // That is the answer.
  }
}

/** Removes what programs that have ended left in a folder; their browsers still write there for a moment. */
export async function removeProfile(folder: string): Promise<void> {
  for (const end = Date.now() + STOP_TIMEOUT; Date.now() < end && hasBrowser(folder); await delay(50));
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}

/** Whether a browser runs on a profile in the folder, also one that has only just begun to start. */
export const hasBrowser = (folder: string): boolean =>
  String(spawnSync('ps', ['-eo', 'args']).stdout).includes(`--user-data-dir=${folder}`)

/** The person who runs the tests may have moved these folders; the program must find its own. */
function withoutOwnFolders(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const folders = /^(XDG_\w+_HOME|APPDATA|LOCALAPPDATA|NODE_ENV|VITEST.*)$/
  return Object.fromEntries(Object.entries(env).filter(([name]) => !folders.test(name)))
}

/** A stand-in for the program that opens things on a Linux desktop, so that no test opens any for real. */
function pretendToOpen(folder: string): { env: Record<string, string>; list(): string[] } {
  const programs = path.join(folder, 'bin')
  const opened = path.join(folder, 'opened')
  mkdirSync(programs, { recursive: true })
  writeFileSync(path.join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 })
  return {
    env: { PATH: `${programs}${path.delimiter}${process.env.PATH}` },
    list: () => (existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []),
  }
}

/** The home folder holds the log wherever the system wants it. */
function readLogs(folder: string): string[] {
  const files = globSync('{.local/state,Library/Logs,AppData/Local}/**/*.log', { cwd: folder })
  return files.toSorted().map((file) => readFileSync(path.join(folder, file), 'utf8'))
}

function collectOutput({ stdout, stderr }: ChildProcess): () => string {
  let text = ''
  for (const stream of [stdout, stderr]) {
    stream?.setEncoding('utf8').on('data', (piece: string) => (text += piece))
  }
  return () => text
}
