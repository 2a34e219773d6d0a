import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readlink } from 'node:fs/promises'
import net from 'node:net'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'

import { reportError } from '../errors'
import { DevTools, GoneError } from './devtools'
import { explainMissingBrowser, findBrowser } from './findBrowser'
import { preparePreferences } from './preferences'
import { freeProfile, noteHolder } from './profileLock'
import { reachableProfile, toBrowserCommand } from './shutIn'
import { keepNoSessions } from './sessions'
import { isRoot, NO_SECOND_THOUGHTS, switchesFor, type SwitchOptions } from './switches'

/** Less than other questions get, so that a browser that hangs from the start is known for what it is. */
const START_PATIENCE_MS = 25_000
const END_PATIENCE_MS = 3_000
const SECOND_START_MS = 10_000
const LAST_WORDS_MS = 1_000

export interface Browser {
  /** Takes orders at once; the browser answers when it is up. */
  readonly devtools: DevTools
  readonly pid: number
  /** A folder of its own, and the only one that every browser surely can read. */
  readonly profile: string
  /** Fails when the browser ends before it was up. */
  readonly ready: Promise<void>
  /** Resolves when the process has ended, for whatever reason. */
  readonly ended: Promise<void>
  /** It has crashed or was killed, and not only asked to end. */
  readonly isLost: boolean
  /** Opens a window without tabs and address bar; it appears as a new target. */
  openAppWindow(url: string): Promise<void>
  /** Shows an address in the browser as the user has it, with the user's own profile. */
  openForUser(url: string): void
  /** Lets the browser store what pages have written, and ends it. */
  close(): Promise<void>
}

/** Starts the installed browser without a window. It ends when its pipe closes, so it never outlives us. */
export async function startBrowser(options: SwitchOptions): Promise<Browser> {
  const program = findBrowser()
  if (!program) {
    const error = new Error(explainMissingBrowser())
    // The person can help, and reads it in a terminal: the way here would only hide it.
    throw Object.assign(error, { stack: error.message })
  }
  const profile = reachableProfile(program, options.profile)
  await freeProfile(profile)
  preparePreferences(profile)
  keepNoSessions(profile)

  const env = {
    ...process.env,
    ...readableNames(),
    // Else it would put its crash reports among those of the user's own browser.
    BREAKPAD_DUMP_LOCATION: path.join(profile, 'Crashpad'),
    // Orca would follow it as the window in front, and be silent from its end on.
    ...(options.headless && { AT_SPI_BUS_ADDRESS: 'disabled:' }),
  }
  const child = spawn(...toBrowserCommand(program, switchesFor({ ...options, profile })), {
    env,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // The pages may still have something to store when Ctrl+C in a terminal reaches a whole group of processes, or
    // when we end: Windows would take the browser with us.
    detached: true,
  })
  let said = ''
  child.stderr!.on('data', (data: Buffer) => (said = (said + data.toString()).slice(-2_000)))
  const isSilent = new Promise<void>((resolve) => child.stderr!.once('close', resolve))
  const [, , , input, output] = child.stdio as [unknown, unknown, unknown, Writable, Readable]
  const devtools = new DevTools(input, output)
  const ended = once(child, 'exit').then(
    () => {},
    (error: Error) => void (said += error.message),
  )
  void ended.then(() => input.destroy()) // What stands between us and some browsers ends only with it.

  return {
    devtools,
    pid: child.pid!,
    profile,
    ended,
    get isLost() {
      return child.signalCode ? child.signalCode !== 'SIGTERM' : Boolean(child.exitCode)
    },
    ready: devtools.send('Browser.getVersion', undefined, { patience: START_PATIENCE_MS }).then(
      () => void noteHolder(profile).catch(() => {}), // The next start then looks for it in its own way.
      async (error) => {
        const hangs = !(error instanceof GoneError)
        if (hangs) child.kill('SIGKILL')
        await ended
        // Its last words may come after its end; what it has started may keep the line open for ever.
        await Promise.race([isSilent, delay(LAST_WORDS_MS)])
        const happened = hangs ? 'does not answer' : `ended at once with code ${child.exitCode}`
        const { exitCode } = child
        throw Object.assign(new Error(`The browser ${happened}. ${said.trim()}`), { exitCode })
      },
    ),
    async openAppWindow(url) {
      if (child.exitCode !== null || child.signalCode !== null) throw new GoneError('The browser has ended')
      const args = [`--user-data-dir=${profile}`, `--app=${url}`]
      if (await tellRunningBrowser(profile, [program, ...args])) return
      await startAgain(program, args)
    },
    openForUser(url) {
      const users = spawn(...usersBrowser(program, url), { detached: true, stdio: 'ignore' })
      users.on('error', (error) => reportError(error, "starting the user's browser")).unref()
    },
    async close() {
      devtools.send('Browser.close').catch(() => {}) // Its end is the answer.
      const timer = setTimeout(() => child.kill('SIGKILL'), END_PATIENCE_MS)
      await ended
      clearTimeout(timer)
    },
  }
}

/** As our child it would ask a Mac's person for its rights in our name. Without `-n`, ours would get the address again. */
function usersBrowser(program: string, url: string): [string, string[]] {
  const [bundle] = /^.*\.app(?=\/Contents\/MacOS\/)/.exec(program) ?? []
  return bundle ? ['open', ['-n', '-a', bundle, '--args', url]] : [program, [url]]
}

/**
 * Where the system names no letters beyond English ones, or those of a language that isn't installed, the browser finds
 * no file with others in its path: neither a dropped one nor its own profile. Pages hear of the language otherwise.
 */
function readableNames(): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {}
  const { LC_ALL, LC_CTYPE, LANG } = process.env
  const named = LC_ALL || LC_CTYPE || LANG || ''
  if (['', 'C', 'POSIX'].includes(named)) return { LC_ALL: 'C.UTF-8' }
  if (named === 'C.UTF-8') return {} // Every system has it.
  try {
    // Who waited for the answer would launch the browser only once the services are loaded, 200 ms later.
    const letters = execFileSync('locale', ['charmap'], { encoding: 'utf8', stdio: 'pipe', timeout: 1000 })
    return letters.trim() === 'UTF-8' ? {} : { LC_ALL: 'C.UTF-8' }
  } catch {
    return {} // Small systems lack the program, and their letters are all the same.
  }
}

/**
 * A second start hands its arguments to the running browser and ends. Should that one be gone, the new browser
 * must not stay in its place: it holds on to a pipe as well, and has little time.
 */
async function startAgain(program: string, args: string[]): Promise<void> {
  const more = ['remote-debugging-pipe', ...NO_SECOND_THOUGHTS, ...(isRoot ? ['no-sandbox'] : [])]
  const all = [...args, ...more.map((name) => `--${name}`)]
  const second = spawn(...toBrowserCommand(program, all), {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    timeout: SECOND_START_MS,
  })
  await once(second, 'exit')
  for (const pipe of second.stdio) pipe?.destroy()
}

/**
 * Says to the running browser what a second start of it would say, a quarter of a second sooner. False where the
 * browser listens in another way.
 */
async function tellRunningBrowser(profile: string, argv: string[]): Promise<boolean> {
  if (process.platform === 'win32') return false
  const link = path.join(profile, 'SingletonSocket')
  // Where it leads: the path of a profile may be too long for a socket.
  const socket = net.connect(await readlink(link).catch(() => link))
  try {
    socket.end(['START', process.cwd(), ...argv].join('\0'))
    // A browser that is only slow still does what it was told: told again, it would open a second window.
    const signal = AbortSignal.timeout(SECOND_START_MS)
    const [answer] = await Promise.race([once(socket, 'data', { signal }), once(socket, 'end', { signal })])
    return String(answer).startsWith('ACK')
  } catch {
    return false // No such socket, or a browser that speaks otherwise: the caller has another way.
  } finally {
    socket.destroy()
  }
}
