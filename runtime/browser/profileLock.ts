import { execFileSync } from 'node:child_process'
import { closeSync, openSync, readFileSync, readlinkSync, rmSync, statSync } from 'node:fs'
import { readlink, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { reportError } from '../errors'

/** A browser of the last run may still be putting its profile in order. */
const PATIENCE_MS = 10_000

/**
 * Started on a profile in use, a browser would only open a window in the one that has it. That one has lost its
 * program, so it is on its way out; if it hangs instead, nobody needs it.
 */
export async function freeProfile(profile: string, patience = PATIENCE_MS): Promise<void> {
  if (process.platform === 'win32') return untilFree(profile, 2 * patience)
  const last = takeNoted(profile)
  let ended = 0
  for (let since = Date.now(); ; await delay(20)) {
    const holder = findHolder(profile) ?? (last ? findRunning(last, profile) : findWriter(profile))
    if (!holder) return
    if (Date.now() - since < patience) continue
    if (ended === holder) throw new Error(`The browser of the last run can't be ended (process ${holder})`)
    process.kill(holder, 'SIGKILL')
    ended = holder
    since = Date.now()
    reportError(new Error(`Process ${holder} had to be ended`), 'waiting for the browser of the last run')
  }
}

const noteOf = (profile: string): string => path.join(profile, 'Last Process')

/** For the next start: to find the browser by the files that it holds takes the kernel up to 26 ms. */
export async function noteHolder(profile: string): Promise<void> {
  if (process.platform !== 'linux') return
  const [pid] = /\d+$/.exec(await readlink(path.join(profile, 'SingletonLock'))) ?? []
  if (pid) await writeFile(noteOf(profile), pid)
}

/** The next browser may crash before it is noted. */
function takeNoted(profile: string): string | undefined {
  try {
    const pid = readFileSync(noteOf(profile), 'utf8')
    rmSync(noteOf(profile))
    return pid
  } catch {
    return undefined
  }
}

async function untilFree(profile: string, patience: number): Promise<void> {
  for (const giveUpAt = Date.now() + patience; isHeldOnWindows(profile); await delay(20)) {
    if (Date.now() > giveUpAt) throw new Error(`The browser of the last run still holds "${profile}"`)
  }
}

/** Windows doesn't tell who has the profile, but its browser lets nobody else write to this file while it runs. */
export function isHeldOnWindows(profile: string): boolean {
  try {
    closeSync(openSync(path.join(profile, 'lockfile'), 'r+'))
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
}

/** The browser that has the profile. */
function findHolder(profile: string): number | undefined {
  const lock = path.join(profile, 'SingletonLock')
  try {
    const [, host, pid] = /^(.*)-(\d+)$/.exec(readlinkSync(lock)) ?? []
    // The computer had another name when its browser crashed. The new one would believe that there are two.
    if (host !== os.hostname()) rmSync(lock)
    // After a crash the number may long be that of another program.
    else if (commandOf(pid!).includes(`--user-data-dir=${profile}`)) return Number(pid)
  } catch {
    // No lock, or its process is gone.
  }
  return undefined
}

/** On its way out a browser gives up its lock before it has put away what pages have stored. */
function findRunning(pid: string, profile: string): number | undefined {
  try {
    return commandOf(pid).includes(`--user-data-dir=${profile}`) ? Number(pid) : undefined
  } catch {
    return undefined // It is gone.
  }
}

/** The same, where nobody has noted which browser it was. */
function findWriter(profile: string): number | undefined {
  if (process.platform !== 'linux') return undefined
  try {
    const { ino } = statSync(path.join(profile, 'Default/Local Storage/leveldb/LOCK'))
    const lock = new RegExp(`^\\d+: POSIX .* (\\d+) [\\da-f]+:[\\da-f]+:${ino} `, 'm')
    const [, pid] = lock.exec(readFileSync('/proc/locks', 'utf8')) ?? []
    return pid ? findRunning(pid, profile) : undefined
  } catch {
    return undefined // Nothing was ever stored.
  }
}

function commandOf(pid: string): string {
  if (process.platform === 'linux') return readFileSync(`/proc/${pid}/cmdline`, 'utf8')
  return execFileSync('ps', ['-ww', '-o', 'command=', '-p', pid], { encoding: 'utf8' })
}
