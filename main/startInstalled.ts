import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, rmSync, statSync } from 'node:fs'
import module from 'node:module'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { STARTER, UPDATES_FOLDER } from './core/installation/installation'
import {
  findFailedTrial,
  goBack,
  postponeTrial,
  readTrial,
  takeTrial,
  trialFile,
} from './core/installation/trial'
import { BUILD_ROOT, PROGRAM_VERSION } from './core/program'

/** Of whoever watches the trial of an update. */
const LOOK_MS = 250
const PATIENCE_MS = 90_000
/** A large database takes long to become that of the new version. */
const PATIENCE_A_MEGABYTE_MS = 1000

/**
 * What the starter of an installed program runs, with the version's own Node.js. Other versions give these orders, too, so
 * they stay as they are.
 */
const [order, ...rest] = process.argv.slice(2)
if (order === '--self-test') await testSelf()
else if (order === '--watch-trial') await watchTrial(Number(rest[0]), rest.slice(1))
else if (order === '--receive-backups') await receive(rest[0])
else await start()

async function start(): Promise<void> {
  process.env.NODE_ENV = 'production'
  endEarly()
  const failed = findFailedTrial(UPDATES_FOLDER)
  if (failed) {
    goBack(UPDATES_FOLDER, failed)
    return startAgain(process.argv.slice(2))
  }
  beginTrial()
  module.enableCompileCache(path.join(UPDATES_FOLDER, 'cache', PROGRAM_VERSION))
  process.env.VORELITH_STARTER = STARTER
  await import(pathToFileURL(path.join(BUILD_ROOT, 'main/index.js')).href)
}

/** Until the program listens itself. */
function endEarly(): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      if (process.listenerCount(signal) > 1) return
      postponeTrial()
      process.exit()
    })
  }
}

function startAgain(args: string[]): void {
  spawn(STARTER!, args, { detached: true, stdio: 'ignore' }).unref()
}

/** Before an update is installed: whether its Node.js runs on this computer, and loads what was built for it. */
async function testSelf(): Promise<void> {
  const { default: Database } = await import('better-sqlite3')
  const version = new Database(':memory:').prepare('SELECT sqlite_version()').pluck().get()
  process.stdout.write(`${PROGRAM_VERSION} works with SQLite ${String(version)}\n`)
}

/** For a backup that another computer sends. The starter of Windows has no console, in which the pairing code could stand. */
async function receive(folder?: string): Promise<void> {
  const hasConsole = process.platform !== 'win32' || process.env.HAS_CONSOLE !== undefined
  if (hasConsole) {
    const { receiveBackups } = await import('./backup/lan/receiveBackups')
    return receiveBackups(process.env.RECEIVED_BACKUPS ?? folder)
  }
  // Through the environment: in the words of a command, some letters of a path would mean something.
  const env = { ...process.env, HAS_CONSOLE: '1', ...(folder && { RECEIVED_BACKUPS: path.resolve(folder) }) }
  const command = `start "Vorelith" "${process.execPath}" "${process.argv[1]}" --receive-backups`
  spawn('cmd.exe', ['/d', '/c', command], { env, windowsVerbatimArguments: true, windowsHide: true })
}

// ---- the trial of an update -------------------------------------------------------------------------------

function beginTrial(): void {
  const waiting = trialFile(UPDATES_FOLDER)
  if (!existsSync(waiting)) return
  // The updater was interrupted before this version's successor was in use.
  if (readTrial(waiting).version !== PROGRAM_VERSION) return rmSync(waiting)
  if (!takeTrial(UPDATES_FOLDER)) return
  const args = [process.argv[1]!, '--watch-trial', String(process.pid), ...process.argv.slice(2)]
  const env = { ...process.env, VORELITH_STARTER: STARTER }
  // Its input ends when this process does, however that ends.
  spawn(process.execPath, args, {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
    env,
    windowsHide: true,
  }).unref()
}

async function watchTrial(pid: number, args: string[]): Promise<void> {
  const trial = trialFile(UPDATES_FOLDER, pid)
  const ended = once(process.stdin.resume(), 'close')
  let hasEnded = false
  void ended.then(() => (hasEnded = true))
  // Counted in small steps: a computer that sleeps meanwhile takes no patience away.
  for (let waited = 0; !hasEnded && existsSync(trial); waited += LOOK_MS) {
    if (waited > PATIENCE_MS && waited > patienceWith(trial)) {
      process.kill(pid, 'SIGKILL')
      await ended
    }
    await delay(LOOK_MS)
  }
  if (existsSync(trial)) {
    goBack(UPDATES_FOLDER, trial)
    startAgain(args)
  }
  process.exit() // The version that has passed goes on, and with it our input.
}

function patienceWith(trial: string): number {
  const sizes = (readTrial(trial).kept ?? []).map(
    ({ file }) => statSync(file, { throwIfNoEntry: false })?.size,
  )
  const bytes = sizes.reduce<number>((sum, size = 0) => sum + size, 0)
  return PATIENCE_MS + (bytes / 2 ** 20) * PATIENCE_A_MEGABYTE_MS
}
